/**
 * A route is a method and a path, and for paths with several uses also what distinguishes them:
 *
 *     GET /stores/:id                   a named part of the path
 *     GET /books?action=list            these values in the query; others are ignored
 *     POST /graphql placeOrder          the operation (see `SiteOptions.operation`)
 *     * /api/*                          any method, any path that begins so
 */
export interface Route {
  readonly text: string
  /** The named parts of the path; undefined when the call does not match. */
  match(call: Matchable): Record<string, string> | undefined
  matchesPath(method: string, path: string): boolean
  readonly method: string
  readonly path: string
}

interface Matchable {
  method: string
  path: string
  query: Record<string, string>
  operation: string | undefined
}

function decoded(part: string) {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

export function parseRoute(text: string): Route {
  const [method = '', address = '', operation, ...rest] = text.split(' ')
  if (!/^([A-Z]+|\*)$/.test(method) || !address.startsWith('/') || rest.length > 0) {
    throw new Error(`"${text}" is no route: write it like "GET /stores/:id"`)
  }
  const [path = '', query = ''] = address.split('?')
  const wanted = [...new URLSearchParams(query)]
  const pattern = new RegExp(
    `^${path
      .replaceAll(/[.+^${}()|[\]\\]/g, String.raw`\$&`)
      .replaceAll('*', '.*')
      .replaceAll(/:(\w+)/g, '(?<$1>[^/]+)')}$`,
  )
  const fitsMethod = (other: string) => method === '*' || method === other
  return {
    text,
    method,
    path,
    matchesPath: (otherMethod, otherPath) => fitsMethod(otherMethod) && pattern.test(otherPath),
    match(call) {
      const found = fitsMethod(call.method) ? pattern.exec(call.path) : null
      if (!found) return undefined
      if (operation !== undefined && operation !== call.operation) return undefined
      if (wanted.some(([name, value]) => call.query[name] !== value)) return undefined
      return Object.fromEntries(
        Object.entries(found.groups ?? {}).map(([name, value]) => [name, decoded(value)]),
      )
    },
  }
}
