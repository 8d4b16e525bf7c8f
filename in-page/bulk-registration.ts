import { isRecord } from '../shared/base/checks'
import { jsonIn } from '../shared/base/json'
import { ownFetch } from './own-fetch'

const WORKBOOK = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

/** Uploads a filled form for registering many products, given in base64. The center then works on it by itself. */
export async function uploadWorkbook(url: string, base64: string) {
  const characters = atob(base64)
  const bytes = new Uint8Array(characters.length)
  // Many times faster than `Uint8Array.from`, for files of many megabytes.
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index)
  const form = new FormData()
  form.append('excelFile', new File([bytes], 'products.xlsx', { type: WORKBOOK }))
  form.append('version', '2')
  const answer = await ownFetch(new URL(url, location.origin), {
    method: 'POST',
    headers: { accept: 'application/json, text/plain, */*' },
    body: form,
  })
  if (answer.ok) return
  const response = jsonIn(await answer.text())
  const { message } = isRecord(response) ? response : {}
  const text = typeof message === 'string' && message !== '' ? message : `HTTP ${answer.status}`
  throw Object.assign(new Error(text), { status: answer.status, response })
}
