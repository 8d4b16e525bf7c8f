import type { Readable, Writable } from 'node:stream'
import type { ConnectionTransport } from 'puppeteer-core'

/** Messages to and from the browser over two pipes, each ended by a zero byte. */
export class PipeTransport implements ConnectionTransport {
  onmessage?: (message: string) => void
  onclose?: () => void
  /** Resolves when the browser has gone, or we have. */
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
    // A pipe breaks when the browser dies; its end is told by `close`.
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
      // One turn each: what waits for an answer can listen before the next message is handled.
      setImmediate(() => this.onmessage?.(text))
      start = end + 1
      end = chunk.indexOf(0, start)
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }
}
