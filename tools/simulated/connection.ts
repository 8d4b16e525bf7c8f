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
    return { status, headers: Object.fromEntries(named), body: Readable.from([Buffer.from(body)]) }
  },
  stop() {},
})
