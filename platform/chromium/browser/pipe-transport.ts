import type { Readable, Writable } from 'node:stream'
import type { ConnectionTransport } from 'puppeteer-core'

/** Exchanges messages with the browser over two pipes. Each message ends with a zero byte. */
export class PipeTransport implements ConnectionTransport {
  onmessage?: (message: string) => void
  onclose?: () => void
  /** Resolves when either side has closed the connection. */
  readonly closed: Promise<void>
  #tellClosed = () => {}
  #parts: Buffer[] = []
  #closed = false

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    this.closed = new Promise((resolve) => {
      this.#tellClosed = resolve
    })
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    input.on('close', () => this.close())
    // The pipe breaks when the browser dies; `close` reports that.
    input.on('error', () => this.close())
    output.on('error', () => this.close())
  }

  send(message: string): void {
    if (!this.#closed) this.output.write(`${message}\0`)
  }

  close(): void {
    if (this.#closed) return
    this.#closed = true
    this.output.end()
    this.onclose?.()
    this.#tellClosed()
  }

  #read(chunk: Buffer): void {
    let start = 0
    let end = chunk.indexOf(0)
    while (end !== -1) {
      const last = chunk.subarray(start, end)
      const message = this.#parts.length === 0 ? last : Buffer.concat([...this.#parts, last])
      this.#parts = []
      const text = message.toString('utf8')
      // One message per turn, so that code awaiting a response can add its listeners before the next message is
      // handled.
      setImmediate(() => this.onmessage?.(text))
      start = end + 1
      end = chunk.indexOf(0, start)
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }
}
