import { isRecord } from '../../../shared/base/checks'
import { SECOND } from '../../../shared/base/time'
import type { KovelaApi } from '../../account/kovela-api'
import type { HttpClient } from '../../base/http-client'

const TIMEOUT_MS = 15 * SECOND
const MOST_HITS = 30

interface TagSearchDeps {
  api: Pick<KovelaApi, 'searchConfig'>
  http: Pick<HttpClient, 'send'>
}

/** The index of the tags that manufacturers use. The backend says where it is and lends a key for it. */
export class TagSearch {
  #config: ReturnType<KovelaApi['searchConfig']> | undefined

  constructor(private readonly deps: TagSearchDeps) {}

  readonly searchManuTags = async (query: string, limit = MOST_HITS): Promise<unknown[]> => {
    let answer = await this.#search(query, limit)
    // The key may have been changed since we got it.
    if (isRefused(answer.status)) answer = await this.#search(query, limit)
    if (answer.status < 200 || answer.status > 299) {
      throw new Error(`제조사 태그 검색 실패 (HTTP ${answer.status})`)
    }
    const hits = hitsIn(answer.text)
    if (hits === undefined) throw new Error('제조사 태그 검색 응답 오류')
    return hits
  }

  async #search(query: string, limit: number) {
    const used = (this.#config ??= this.deps.api.searchConfig())
    const forget = () => {
      if (this.#config === used) this.#config = undefined
    }
    const { host, manutagIndex, key } = await used.catch((error: unknown) => {
      forget()
      throw error
    })
    const url = `${host.replace(/\/$/, '')}/indexes/${encodeURIComponent(manutagIndex)}/search`
    const answer = await this.deps.http.send(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${key}` },
      body: JSON.stringify({ q: query, limit }),
      timeoutMs: TIMEOUT_MS,
    })
    if (isRefused(answer.status)) forget()
    return answer
  }
}

const isRefused = (status: number) => status === 401 || status === 403

function hitsIn(text: string): unknown[] | undefined {
  try {
    const answer: unknown = JSON.parse(text)
    return isRecord(answer) && Array.isArray(answer.hits) ? answer.hits : undefined
  } catch {
    return undefined
  }
}
