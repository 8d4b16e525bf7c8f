import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { Socket } from 'node:net'
import { type Answer, text } from './answer'
import { type LoggedCall, readCall } from './call'
import { makeCertificate } from './certificate'
import { CONTROL_HOST, controlSite } from './control'
import { type Site, siteOf } from './site'

/** What a client needs to reach the stand-ins. Plain data, so that another process can have it. */
export interface FakeServerAddress {
  /** Serves https for all hosts, on 127.0.0.1. */
  port: number
  /** `*.` in front of a name takes in all its subdomains. */
  hosts: string[]
  /** SHA-256 of the certificate's public key, in base64; a browser accepts the certificate by it. */
  certificateHash: string
  /** The certificate in PEM, for clients of our own. */
  certificate: string
}

export interface FakeServer {
  address: FakeServerAddress
  /** The page on which a person controls the sites (see `control.ts`). */
  controlUrl: string
  /** The calls to all sites, oldest first. */
  calls(): LoggedCall[]
  /** Serves these sites from now on instead. */
  play(sites: readonly Site<any>[]): void
  /** Closes every connection, also those that wait for an answer. */
  stop(): Promise<void>
}

function send(response: ServerResponse, { status, headers, body }: Answer) {
  response.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) })
  response.end(body)
}

async function serve(
  sites: readonly Site<any>[],
  unanswered: Set<ServerResponse>,
  request: IncomingMessage,
  response: ServerResponse,
) {
  const others = unanswered.size
  unanswered.add(response)
  response.once('close', () => unanswered.delete(response))
  const host = (request.headers.host ?? '').replace(/:\d+$/, '').toLowerCase()
  const site = siteOf(sites, host)
  if (!site) {
    request.resume()
    send(response, text(`no stand-in plays ${host}`, 421))
    return
  }
  const { call, answer, delayMs, ending } = await site.handle(await readCall(request, host))
  call.others = others
  response.once('close', () => {
    call.endedAt = Date.now()
  })
  const finish = () => {
    switch (ending) {
      case 'silence':
        return
      case 'dropped':
        request.socket.destroy()
        return
      case 'headers-then-silence':
        call.status = answer.status
        response.writeHead(answer.status, answer.headers)
        response.flushHeaders()
        return
      case undefined:
        call.status = answer.status
        // The client may send its next call before `close` is heard here.
        unanswered.delete(response)
        send(response, answer)
    }
  }
  if (delayMs === 0) {
    finish()
    return
  }
  const timer = setTimeout(finish, delayMs)
  response.once('close', () => clearTimeout(timer))
}

export async function startFakeServer(first: readonly Site<any>[]): Promise<FakeServer> {
  let sites = first
  const hosts = sites.map(({ host }) => host)
  const twice = hosts.find((host, index) => hosts.indexOf(host) !== index)
  if (twice !== undefined) throw new Error(`two stand-ins play ${twice}`)
  const { key, certificate, certificateHash } = await makeCertificate([...hosts, CONTROL_HOST])
  let control = controlSite(sites)
  const unanswered = new Set<ServerResponse>()
  const server = createServer({ key, cert: certificate }, (request, response) => {
    serve([...sites, control], unanswered, request, response).catch((error) => {
      // The client closed the connection while it was still sending: nobody waits for an answer.
      if (!request.complete) return
      console.error(`A stand-in failed at ${request.method} ${request.headers.host}${request.url}:`, error)
      if (response.headersSent) request.socket.destroy()
      else send(response, text(String(error), 500))
    })
  })
  const connections = new Set<Socket>()
  server.on('connection', (socket: Socket) => {
    connections.add(socket)
    socket.once('close', () => connections.delete(socket))
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const bound = server.address()
  const port = typeof bound === 'object' && bound ? bound.port : 0
  return {
    address: { port, hosts, certificateHash, certificate },
    controlUrl: `https://${CONTROL_HOST}:${port}/`,
    calls: () => sites.flatMap((site) => site.calls()).toSorted((a, b) => a.time - b.time),
    play(others) {
      sites = others
      control = controlSite(sites)
    },
    async stop() {
      const closed = once(server, 'close')
      server.close()
      for (const socket of connections) socket.destroy()
      await closed
    },
  }
}
