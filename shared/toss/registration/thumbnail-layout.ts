/** A part of a picture, in pixels. */
export interface Area {
  x: number
  y: number
  width: number
  height: number
}

export const THUMBNAIL_SIDE = 1000

const TOLERANCE = 10
/** Wider or taller ones would lose too much when they fill the square. */
const SQUARE_ENOUGH = [0.8, 1.25] as const
const CUT = 0.85

/** Finds what a border of one colour surrounds. `pixels`: red, green, blue and alpha of each. */
export function withoutBorder(pixels: Uint8ClampedArray, width: number, height: number): Area {
  const whole = { x: 0, y: 0, width, height }
  const at = (x: number, y: number) => (y * width + x) * 4
  const corners = [at(0, 0), at(width - 1, 0), at(0, height - 1), at(width - 1, height - 1)]
  // What is transparent gets the white of the paper, whatever colour it has.
  const shadeOf = (pixel: number, channel: number) =>
    (pixels[pixel + 3] ?? 0) > TOLERANCE ? (pixels[pixel + channel] ?? 0) : 255
  const border = [0, 1, 2].map(
    (channel) => corners.reduce((sum, corner) => sum + shadeOf(corner, channel), 0) / corners.length,
  )
  const [red = 0, green = 0, blue = 0] = border
  const differs = (pixel: number) =>
    Math.abs(shadeOf(pixel, 0) - red) > TOLERANCE ||
    Math.abs(shadeOf(pixel, 1) - green) > TOLERANCE ||
    Math.abs(shadeOf(pixel, 2) - blue) > TOLERANCE
  if (corners.some(differs)) return whole
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!differs(at(x, y))) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  }
  return right < 0 ? whole : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 }
}

interface ThumbnailLayout {
  /** Whether the picture fills the square. Toss refuses thumbnails with margins. */
  fills: boolean
  from: Area
  to: Area
}

/** Lays a part of a picture on the square of a thumbnail. `cut`: only its middle, whatever its form. */
export function thumbnailLayout({ x, y, width, height }: Area, cut = false): ThumbnailLayout {
  const [least, most] = SQUARE_ENOUGH
  const ratio = width / height
  if (cut || (ratio >= least && ratio <= most)) {
    const side = Math.min(width, height) * (cut ? CUT : 1)
    const from = { x: x + (width - side) / 2, y: y + (height - side) / 2, width: side, height: side }
    return { fills: true, from, to: { x: 0, y: 0, width: THUMBNAIL_SIDE, height: THUMBNAIL_SIDE } }
  }
  const scale = THUMBNAIL_SIDE / Math.max(width, height)
  const to = {
    x: (THUMBNAIL_SIDE - width * scale) / 2,
    y: (THUMBNAIL_SIDE - height * scale) / 2,
    width: width * scale,
    height: height * scale,
  }
  return { fills: false, from: { x, y, width, height }, to }
}
