import { crc32, deflateSync } from 'node:zlib'

export interface Drawing {
  width: number
  height: number
  /** How wide the white border is. */
  border?: number
  colour?: readonly [red: number, green: number, blue: number]
}

const SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]
const WHITE = [255, 255, 255] as const
const BROWN = [150, 90, 40] as const

function chunk(type: string, content: Uint8Array): Buffer {
  const whole = Buffer.alloc(content.length + 12)
  whole.writeUInt32BE(content.length)
  whole.write(type, 4)
  whole.set(content, 8)
  whole.writeUInt32BE(crc32(whole.subarray(4, -4)), whole.length - 4)
  return whole
}

/** A PNG of one colour, maybe with a white border. The corners of the coloured part differ, as in a photograph. */
export function picture({ width, height, border = 0, colour = BROWN }: Drawing): Buffer {
  const rows = Buffer.alloc((width * 3 + 1) * height)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const isInside = x >= border && y >= border && x < width - border && y < height - border
      const shade = x + y < (width + height) / 2 ? 0 : 60
      const pixel = isInside ? colour.map((channel) => Math.min(255, channel + shade)) : WHITE
      rows.set(pixel, y * (width * 3 + 1) + 1 + x * 3)
    }
  }
  const size = Buffer.alloc(13)
  size.writeUInt32BE(width)
  size.writeUInt32BE(height, 4)
  // Eight bits for each of three colours.
  size.set([8, 2], 8)
  return Buffer.concat([
    Buffer.from(SIGNATURE),
    chunk('IHDR', size),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}
