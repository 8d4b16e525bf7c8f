/*
 * Plays the search index that finds keyword lists of the known goods. A search needs the current
 * key and returns each list that contains at least one of the query's words, up to the limit.
 */
import { pooledGoods, unknownGoods } from '../new-goods'
import { Site, json } from '../server'

export const SEARCH_HOST = 'search.kovela.example'

/** The index of manufacturers' tags. The backend tells its address and lends the key. */
export function tagIndex() {
  // The key lives in an object so that the search and `GET /config/search` both see a replacement.
  const index = { site: new Site(SEARCH_HOST), key: 'search-key-1' }
  const { site } = index
  const results = [...new Set([...pooledGoods, ...unknownGoods].map(({ keywords }) => keywords.join(', ')))]
  site.on<{ q: string; limit: number }>(
    'POST /indexes/manutags/search',
    ({ headers, body: { q, limit } }) => {
      if (headers.authorization !== `Bearer ${index.key}`) return json({ message: 'invalid key' }, 403)
      const words = q.split(/\s+/)
      const found = results.filter((result) => words.some((word) => result.includes(word)))
      return json({ hits: found.slice(0, limit).map((result) => ({ result })) })
    },
  )
  site.event('change-search-key', {
    title: 'The index of tags gets a new key',
    // Raises the number at the key's end, first from 1 to 2. The old key then gets a 403 until the
    // client asks for the configuration again.
    run() {
      index.key = `search-key-${Number(index.key.split('-').at(-1)) + 1}`
    },
  })
  return index
}
