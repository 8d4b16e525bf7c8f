import { Refusal, html, json, noContent, redirect } from './answer'
import type { Failure } from './failure'
import { escaped } from '../page'
import { Site } from './site'

/**
 * Controls the stand-ins from outside their process: a person opens `/` in a browser and accepts the self-signed
 * certificate, and another program sends these requests:
 *
 *     GET  /calls?host=…&route=…          the log
 *     POST /sites/:host/events/:name      runs an event, with its fields
 *     POST /sites/:host/failures          {route, status, times, …}: see `Failure`
 *     DELETE /sites/:host/failures        ends all failures of the site
 *
 * Clients of the sites are not given its host, so the application cannot reach it.
 */
export const CONTROL_HOST = 'localhost'

const eventForm = (host: string, name: string, title: string, fields: readonly string[]) =>
  `<form method="post" action="/sites/${encodeURIComponent(host)}/events/${encodeURIComponent(name)}">
    ${fields.map((field) => `<label>${escaped(field)} <input name="${escaped(field)}"></label>`).join(' ')}
    <button>${escaped(title)}</button>
  </form>`

const siteSection = (site: Site<any>) =>
  `<section><h2>${escaped(site.host)}</h2>
    ${[...site.events].map(([name, { title, fields = [] }]) => eventForm(site.host, name, title, fields)).join('')}
    <p><a href="/calls?host=${encodeURIComponent(site.host)}">${site.calls().length} calls</a>,
      ${site.failures().length} failures set</p>
  </section>`

export function controlSite(sites: readonly Site<any>[]) {
  const control = new Site(CONTROL_HOST)
  const siteNamed = (host: string | undefined) => {
    const site = sites.find((other) => other.host === host)
    if (!site) throw new Refusal(json({ message: `no stand-in plays ${host}` }, 404))
    return site
  }

  control.on('GET /', () =>
    html(`<!doctype html><html lang="en"><meta charset="utf-8"><title>Stand-ins</title>
      <h1>Stand-ins</h1>${sites.map(siteSection).join('')}</html>`),
  )

  control.on('GET /calls', ({ query }) => {
    const asked = query.host === undefined ? sites : [siteNamed(query.host)]
    const calls = asked.flatMap((site) => site.calls(query.route))
    return json(calls.map(({ bytes, ...call }) => ({ ...call, size: bytes.length })))
  })

  control.on<Record<string, string>>('POST /sites/:host/events/:name', async ({ params, body, headers }) => {
    const event = siteNamed(params.host).events.get(params.name ?? '')
    if (!event) return json({ message: `${params.host} has no event ${params.name}` }, 404)
    const result = await event.run(body)
    return headers.accept?.includes('text/html') ? redirect('/', 303) : json({ result })
  })

  control.on<Omit<Failure, 'change' | 'before'> & { route: string }>(
    'POST /sites/:host/failures',
    ({ params, body: { route, ...failure } }) => {
      siteNamed(params.host).fail(route, failure)
      return noContent()
    },
  )

  control.on('DELETE /sites/:host/failures', ({ params }) => {
    siteNamed(params.host).clearFailures()
    return noContent()
  })
  return control
}
