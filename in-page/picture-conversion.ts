import {
  type Area,
  THUMBNAIL_SIDE,
  thumbnailLayout,
  withoutBorder,
} from '../shared/toss/registration/thumbnail-layout'
import { pixelsIn } from './picture-size'

export interface PictureWish {
  /** A picture of the detail page, or a thumbnail: whole, or cut to its middle. */
  kind: 'detail' | 'thumbnail' | 'cut-thumbnail'
  /** As the server called it. */
  type: string
}

/** `fills`: whether a thumbnail has no margins. */
type ConvertedPicture = { jpeg: string; fills: boolean } | { failure: string }

const MB = 1024 * 1024
/** Decoded, it would take gigabytes. */
const MOST_PIXELS = 50_000_000
const DETAIL_WIDTH = { least: 600, mostOfLarge: 1600 }
const LARGE = 5 * MB
const MOST_BYTES = { detail: 5 * MB, thumbnail: 2 * MB }
const QUALITIES = [0.92, 0.82, 0.72, 0.62, 0.52, 0.42, 0.32]

/** Makes a JPEG of a picture, as Toss wants it. Both come and go as base64. */
export async function convert(base64: string, { kind, type }: PictureWish): Promise<ConvertedPicture> {
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
  if (pixelsIn(bytes) > MOST_PIXELS) return TOO_MANY_PIXELS
  let picture: ImageBitmap
  try {
    picture = await createImageBitmap(new Blob([bytes], { type }))
  } catch (error) {
    return { failure: error instanceof Error ? error.message : String(error) }
  }
  try {
    if (picture.width * picture.height > MOST_PIXELS) return TOO_MANY_PIXELS
    if (kind === 'detail') {
      const jpeg = encoded(detailOf(picture, bytes.length), MOST_BYTES.detail)
      return jpeg === undefined ? TOO_LARGE : { jpeg, fills: true }
    }
    const { canvas, fills } = thumbnailOf(picture, kind === 'cut-thumbnail')
    const jpeg = encoded(canvas, MOST_BYTES.thumbnail)
    return jpeg === undefined ? TOO_LARGE : { jpeg, fills }
  } finally {
    picture.close()
  }
}

const TOO_MANY_PIXELS = { failure: '이미지가 너무 큽니다' }
const TOO_LARGE = { failure: '이미지 용량 제한에 맞추지 못했습니다' }

function paper(width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (context === null) throw new Error('no canvas')
  return { canvas, context }
}

function drawn(picture: ImageBitmap, from: Area, to: Area, [width, height]: [number, number]) {
  const { canvas, context } = paper(width, height)
  context.fillStyle = '#fff'
  context.fillRect(0, 0, width, height)
  context.drawImage(picture, from.x, from.y, from.width, from.height, to.x, to.y, to.width, to.height)
  return canvas
}

function detailOf(picture: ImageBitmap, size: number): HTMLCanvasElement {
  const { least, mostOfLarge } = DETAIL_WIDTH
  const most = size > LARGE ? mostOfLarge : picture.width
  const width = Math.max(least, Math.min(picture.width, most))
  const height = Math.max(1, Math.round((picture.height * width) / picture.width))
  const whole = { x: 0, y: 0, width: picture.width, height: picture.height }
  return drawn(picture, whole, { x: 0, y: 0, width, height }, [width, height])
}

function thumbnailOf(picture: ImageBitmap, cut: boolean) {
  const { width, height } = picture
  const { context } = paper(width, height)
  context.drawImage(picture, 0, 0)
  const shown = withoutBorder(context.getImageData(0, 0, width, height).data, width, height)
  const { from, to, fills } = thumbnailLayout(shown, cut)
  return { canvas: drawn(picture, from, to, [THUMBNAIL_SIDE, THUMBNAIL_SIDE]), fills }
}

/** Undefined when even the worst quality takes too much. */
function encoded(canvas: HTMLCanvasElement, mostBytes: number): string | undefined {
  for (const quality of QUALITIES) {
    // The asynchronous ways wait for the page to be idle, for a second and more in a hidden one.
    const [, jpeg = ''] = canvas.toDataURL('image/jpeg', quality).split(',')
    if (jpeg !== '' && (jpeg.length * 3) / 4 <= mostBytes) return jpeg
  }
  return undefined
}
