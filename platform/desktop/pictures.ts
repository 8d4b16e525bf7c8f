import type { JpegLimits, JpegResult } from '../shell'
import type { ServicePage } from './service-page'

/** A picture this large would take gigabytes once it is decoded. */
const MAX_PIXELS = 50_000_000
const QUALITIES = [0.85, 0.75, 0.65, 0.55, 0.45, 0.35, 0.25, 0.15]

/** Encodes a PNG or JPEG as a JPEG that is small enough. The browser does it, in a hidden page. */
export async function encodeJpeg(
  page: ServicePage,
  bytes: Uint8Array,
  { maxWidth, maxBytes }: JpegLimits,
): Promise<JpegResult> {
  const size = pictureSize(bytes)
  if (size === undefined || size.width === 0 || size.height === 0) return { failure: 'unreadable' }
  if (size.width * size.height > MAX_PIXELS) return { failure: 'too-large' }
  const held = page.hold()
  try {
    const work = [Buffer.from(bytes).toString('base64'), maxWidth, maxBytes, QUALITIES] as const
    const encoded = String(await (await held).evaluate(`(${encodeInPage})(...${JSON.stringify(work)})`))
    if (encoded === 'unreadable' || encoded === 'too-large') return { failure: encoded }
    return { jpeg: Buffer.from(encoded, 'base64') }
  } finally {
    page.release()
  }
}

const encodeInPage = `async (base64, maxWidth, maxBytes, qualities) => {
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
  const picture = await createImageBitmap(new Blob([bytes])).catch(() => undefined)
  if (picture === undefined) return 'unreadable'
  const width = Math.min(picture.width, maxWidth)
  const height = Math.max(1, Math.round(picture.height * width / picture.width))
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const paper = canvas.getContext('2d')
  paper.fillStyle = '#fff'
  paper.fillRect(0, 0, width, height)
  paper.drawImage(picture, 0, 0, width, height)
  for (const quality of qualities) {
    // The asynchronous ways wait for the page to be idle, for a second and more in a hidden one.
    const [, jpeg] = canvas.toDataURL('image/jpeg', quality).split(',')
    if (jpeg && atob(jpeg).length <= maxBytes) return jpeg
  }
  return 'too-large'
}`

/** Reads the size from the picture's header; undefined for anything but a PNG or JPEG. */
export function pictureSize(bytes: Uint8Array): { width: number; height: number } | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (bytes.length >= 24 && view.getUint32(0) === 0x89504e47) {
    return { width: view.getUint32(16), height: view.getUint32(20) }
  }
  if (bytes.length < 4 || view.getUint16(0) !== 0xffd8) return undefined
  // Each part of a JPEG tells its length; the one that begins a frame has the size.
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; ) {
    const marker = bytes[at + 1] ?? 0
    const beginsFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (beginsFrame) return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) }
    at += marker === 0xff ? 1 : 2 + view.getUint16(at + 2)
  }
  return undefined
}
