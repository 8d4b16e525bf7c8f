import { once } from 'node:events'
import { type IncomingMessage, request as openRequest } from 'node:http'
import { Agent, request as secureRequest } from 'node:https'
import { type Connection, type HttpStream, NoAnswerError, type OutgoingRequest } from './http-client'

/** Hosts that are served by this machine. */
interface LocalHosts {
  port: number
  /** A leading `*.` includes all subdomains. */
  hosts: readonly string[]
  /** The only certificate that is trusted (PEM). */
  certificate: string
}

interface Target {
  protocol: string
  hostname: string
  port: string | number
  path: string
  headers?: Record<string, string>
  servername?: string
  ca?: string
}

/**
 * Servers close idle connections after 5 seconds or later. We close them first, so that no request is sent into a
 * closing one.
 */
const IDLE_MS = 4000

/** Sends requests over the network. */
export class Sockets implements Connection {
  readonly #agent = new Agent({ keepAlive: true, timeout: IDLE_MS })

  /** `local`, in development runs only: these hosts are served by this machine, and no other host can be reached. */
  constructor(private readonly local: () => LocalHosts | undefined = () => undefined) {}

  async send({ url, headers, body, newConnection, signal, method }: OutgoingRequest): Promise<HttpStream> {
    const target = this.#target(url)
    const [request, agent] =
      target.protocol === 'https:'
        ? [secureRequest, newConnection ? false : this.#agent]
        : [openRequest, false]
    const sent = request({ ...target, method, headers: { ...target.headers, ...headers }, agent, signal })
    // If the connection breaks after the headers, reading the body fails.
    sent.on('error', () => {})
    sent.end(body)
    const [response]: IncomingMessage[] = await once(sent, 'response')
    if (response === undefined) throw new Error('no response')
    return {
      status: response.statusCode ?? 0,
      headers: Object.fromEntries(
        Object.entries(response.headers).map(([name, value]) => [name, String(value)]),
      ),
      body: response,
    }
  }

  stop() {
    this.#agent.destroy()
  }

  #target({ protocol, hostname, port, host, pathname, search }: URL): Target {
    const path = pathname + search
    const local = this.local()
    if (local === undefined) return { protocol, hostname, port, path }
    const served = local.hosts.some((name) =>
      name.startsWith('*.') ? hostname.endsWith(name.slice(1)) : hostname === name,
    )
    if (!served) throw new NoAnswerError('HOST_NOT_SERVED', `${hostname} is not served in this run`)
    return {
      // Also for an `http:` address: nothing else is served.
      protocol: 'https:',
      hostname: '127.0.0.1',
      port: local.port,
      path,
      servername: hostname,
      headers: { host },
      ca: local.certificate,
    }
  }
}
