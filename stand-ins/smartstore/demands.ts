import { type Call, Refusal, json } from '../server'
import { CENTER } from './hosts'

type Headers = Pick<Call, 'headers'>

export const badRequest = (message: string) => new Refusal(json({ code: 'BAD_REQUEST', message }, 400))

/** Every call comes from a page of the center. The browser tells so by itself when a page sends it. */
export function fromCenterPage({ headers }: Headers) {
  const { referer = '' } = headers
  if (referer !== CENTER && !referer.startsWith(`${CENTER}/`))
    throw badRequest('잘못된 접근입니다. (referer)')
}

/** The caller must ask for this type by name: a page that forgets the header sends `*` + `/*`. */
export function accepts({ headers }: Headers, type = 'application/json') {
  if (!headers.accept?.includes(type)) throw badRequest(`응답 형식을 확인해 주세요. (accept: ${type})`)
}

export function sends({ headers }: Headers, type = 'application/json') {
  if (!headers['content-type']?.startsWith(type)) {
    throw new Refusal(json({ code: 'UNSUPPORTED_MEDIA_TYPE', message: `content-type: ${type}` }, 415))
  }
}
