/*
 * Hands out upload addresses, takes pictures in under them and serves them again, all from memory.
 * The seller's API creates an address with a signature, the file host accepts a picture only with
 * that pair, and `has` then tells the registration whether an address may be used. Upload
 * addresses count only once the picture has arrived, while any other address on the file host is
 * taken as existing.
 */
import { randomUUID } from 'node:crypto'
import { noContent, type Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, success } from '../envelope'
import { FILES } from '../hosts'
import { merchantOf } from '../products/routes'

const UPLOADS = '/uploads'

/** Pictures that sellers have uploaded. Anybody may see them; only who has asked for an address can store one there. */
export class PictureStorage {
  /** By their addresses. */
  readonly pictures = new Map<string, Uint8Array>()

  routes(api: Site<Account>, files: Site) {
    // Leads from each signature to the one address it was issued for.
    const signatures = new Map<string, string>()

    api.on('POST /api-public/v2/shopping-internal/products/files/upload-url', (call) => {
      const merchantId = merchantOf(call)
      const { merchantId: given, fileExtension } = call.body
      if (String(given) !== merchantId || fileExtension !== 'jpeg') {
        throw refuse('INVALID_PARAMETER', 'fileExtension')
      }
      const fileUrl = `${FILES}${UPLOADS}/${randomUUID()}.jpeg`
      const signature = randomUUID()
      signatures.set(signature, fileUrl)
      return success({ fileUrl, fileUploadUrl: `${fileUrl}?signature=${signature}` })
    })

    files.on(`PUT ${UPLOADS}/:name`, ({ query, params, headers, bytes }) => {
      const fileUrl = `${FILES}${UPLOADS}/${params.name}`
      // The header alone is not enough: the data must also begin with FF D8, the marker at the
      // start of a JPEG.
      const isJpeg = headers['content-type'] === 'image/jpeg' && bytes[0] === 0xff && bytes[1] === 0xd8
      // Comparing the whole address keeps a signature from working for another name. A second
      // upload with the right pair replaces the picture.
      if (signatures.get(query.signature ?? '') !== fileUrl || !isJpeg) return noContent(403)
      this.pictures.set(fileUrl, bytes)
      return noContent(200)
    })
    files.on(`GET ${UPLOADS}/:name`, ({ params }) => {
      const picture = this.pictures.get(`${FILES}${UPLOADS}/${params.name}`)
      return picture === undefined
        ? noContent(404)
        : { status: 200, headers: { 'content-type': 'image/jpeg' }, body: picture }
    })
  }

  /** Whether an address leads to a picture, uploaded here or long ago. */
  has = (url: string): boolean =>
    url.startsWith(`${FILES}${UPLOADS}/`) ? this.pictures.has(url) : url.startsWith(`${FILES}/`)
}
