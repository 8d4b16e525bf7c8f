import { Readable } from 'node:stream'
import type { Connection } from '../../main/base/http-client'
import { CodedError } from '../../main/base/errors'
import { ConnectionError, type Network } from './network'

/** The way of the application's own requests to the stand-ins. */
export const connectionOver = (network: Network): Connection => ({
  async send({ url, ...sent }) {
    const { status, headers, body } = await network.send(url, sent).catch((error: unknown) => {
      if (!(error instanceof ConnectionError)) throw error
      // What Node calls it.
      throw new CodedError(error.code === 'ERR_EMPTY_RESPONSE' ? 'ECONNRESET' : 'ENOTFOUND', error.message)
    })
    const named = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), String(value)])
    return { status, headers: Object.fromEntries(named), body: new Arrived(Buffer.from(body)) }
  },
  stop() {},
})

/** A body that has arrived as a whole. Whoever reads it in a loop gets it at once: streams take their time for that. */
class Arrived extends Readable {
  constructor(private readonly bytes: Buffer) {
    super({
      read() {
        this.push(bytes)
        this.push(null)
      },
    })
  }

  override async *[Symbol.asyncIterator]() {
    yield this.bytes
  }
}
