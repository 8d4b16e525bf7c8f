import type { Capability, CapabilityEndpoint } from './capability'

/** An endpoint with the parts of its capability that the page script needs. */
export interface EndpointEntry {
  capability: string
  mode: Capability['mode']
  endpoint: CapabilityEndpoint
}

export interface EndpointRequest {
  method: string
  host?: string
  /** May include a query. */
  path: string
  graphqlOperation?: string
}

/**
 * Returns the endpoint that matches a request best: the one with the fewest placeholders, then the most conditions,
 * then the first. Also runs inside marketplace pages.
 */
export function matchEndpointIn(
  entries: readonly EndpointEntry[],
  request: EndpointRequest,
): EndpointEntry | undefined {
  const [path = '', ...queries] = request.path.split('?')
  const segments = path.split('/')
  const query = readQuery(queries.join('?'))
  let best: EndpointEntry | undefined
  let bestScore = Number.NEGATIVE_INFINITY
  for (const entry of entries) {
    const score = scoreOf(entry.endpoint, request, segments, query)
    if (score !== undefined && score > bestScore) {
      best = entry
      bestScore = score
    }
  }
  return best
}

function scoreOf(
  endpoint: CapabilityEndpoint,
  request: EndpointRequest,
  segments: readonly string[],
  query: ReadonlyMap<string, string>,
): number | undefined {
  const { method, host, graphqlOperation } = endpoint
  const own = endpoint.path.split('/')
  const conditions = Object.entries(endpoint.query ?? {})
  const fits =
    (method === undefined || method === request.method.toUpperCase()) &&
    (host === undefined || host === request.host) &&
    own.length === segments.length &&
    own.every((segment, at) => (isPlaceholder(segment) ? segments[at] !== '' : segment === segments[at])) &&
    conditions.every(([name, value]) => query.get(name) === value) &&
    (graphqlOperation === undefined ||
      (request.graphqlOperation !== undefined && new RegExp(graphqlOperation).test(request.graphqlOperation)))
  if (!fits) return undefined
  return (
    own.filter(isPlaceholder).length * -1000 +
    conditions.length * 10 +
    (graphqlOperation === undefined ? 0 : 20) +
    (method === undefined ? 0 : 1) +
    (host === undefined ? 0 : 1)
  )
}

const isPlaceholder = (segment: string) => /^\{[^/}]+\}$/.test(segment)

function readQuery(text: string): Map<string, string> {
  const query = new Map<string, string>()
  for (const pair of text.split('&')) {
    const [name = '', ...value] = pair.split('=')
    const key = decoded(name)
    if (!query.has(key)) query.set(key, decoded(value.join('=')))
  }
  return query
}

function decoded(text: string): string {
  const spaced = text.replaceAll('+', ' ')
  try {
    return decodeURIComponent(spaced)
  } catch {
    return spaced
  }
}
