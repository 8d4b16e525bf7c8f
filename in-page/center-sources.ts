import type { MarkerCheck } from '../shared/diagnostics/log-record'
import { ownFetch } from './own-fetch'

/** A text that at least one of these sources of the center's own code must contain. */
interface RequiredMarker {
  area: string
  operation: string
  name: string
  marker: string
  sources: readonly string[]
}

/** The versions of the center's scripts, by name, as found in this page and in the center's root page. */
export async function readAssetVersions(): Promise<Record<string, string>> {
  const root = await read('/')
  const versions: Record<string, string> = {}
  for (const { pathname, search } of [...ownScripts(), ...scriptsOf(root)]) {
    const version = search.slice(1).split('&')[0] ?? ''
    const bundle = /(common|nsale|order)\.bundle\.js$/.exec(pathname)?.[1]
    if (bundle !== undefined && version !== '') versions[bundle] = version
    if (pathname.endsWith('/app.js') && /^[0-9a-f]{12,}$/i.test(version)) versions.app = version
  }
  return versions
}

/**
 * A marker counts as missing only when every source was read and none contains it. Where a source could not be read,
 * the check is undecided.
 */
export async function checkMarkerSources(markers: readonly RequiredMarker[]): Promise<MarkerCheck[]> {
  const names = [...new Set(markers.flatMap(({ sources }) => sources))]
  const texts = new Map(
    await Promise.all(
      names.map(async (name) => {
        const text = await readSource(name)
        // What has none of them is something else, such as the page of a maintenance.
        const isIt = markers.some(({ marker, sources }) => sources.includes(name) && text?.includes(marker))
        return [name, isIt ? text : undefined] as const
      }),
    ),
  )
  return markers.map(({ area, operation, name, marker, sources }) => {
    const found = sources.some((source) => texts.get(source)?.includes(marker))
    const undecided = !found && sources.some((source) => texts.get(source) === undefined)
    return {
      area,
      name,
      operation,
      source: sources.join(' | '),
      ok: found || undecided,
      ...(undecided && { status: 'unknown' }),
      detail: marker,
    }
  })
}

async function readSource(name: string): Promise<string | undefined> {
  if (name === 'html:customer-inquiry') return read('/u/customerInquiry')
  const address = name === 'root:app' ? await appAddress() : bundleAddress(name.replace('npay:', ''))
  return address && read(address)
}

const appAddress = async () =>
  scriptsOf(await read('/')).find(({ pathname }) => /\/app(?:[.-][\w-]+)?\.js$/.test(pathname))?.href

/** Not every page loads every bundle, but all bundles are in the same folder. */
function bundleAddress(bundle: string): string | undefined {
  const scripts = ownScripts()
  const own = scripts.find(({ pathname }) => pathname.endsWith(`/${bundle}.bundle.js`))
  if (own !== undefined) return own.href
  const neighbour = scripts.find(({ pathname }) => BUNDLE.test(pathname))
  if (neighbour === undefined) return undefined
  neighbour.pathname = neighbour.pathname.replace(BUNDLE, `/${bundle}.bundle.js`)
  return neighbour.href
}

const BUNDLE = /\/(?:common|nsale|order)\.bundle\.js$/

/** A server that accepts a request and never answers must not hold up the work that the page is there for. */
const READ_LIMIT_MS = 20_000

/**
 * The text at an address of this site. Returns undefined when it can't be read, or when the center redirected to its
 * login.
 */
async function read(address: string): Promise<string | undefined> {
  try {
    const asked = new URL(address, location.origin)
    const answer = await ownFetch(asked, { signal: AbortSignal.timeout(READ_LIMIT_MS) })
    const got = new URL(answer.url)
    const same = got.origin === asked.origin && got.pathname === asked.pathname
    return answer.status === 200 && same ? await answer.text() : undefined
  } catch {
    return undefined
  }
}

const ownScripts = () => onThisSite([...document.scripts].map(({ src }) => src))

function scriptsOf(html = ''): URL[] {
  const { scripts } = new DOMParser().parseFromString(html, 'text/html')
  return onThisSite([...scripts].map((script) => script.getAttribute('src') ?? ''))
}

const onThisSite = (addresses: string[]) =>
  addresses
    .filter((address) => address !== '' && URL.canParse(address, location.origin))
    .map((address) => new URL(address, location.origin))
    .filter(({ origin }) => origin === location.origin)
