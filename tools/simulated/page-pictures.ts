import { inflateSync } from 'node:zlib'

/*
 * As much of a browser's drawing as our scripts use: it reads the pictures of the stand-ins, and what it "encodes" only
 * has the size of a JPEG.
 */

interface Pixels {
  width: number
  height: number
  /** Four bytes for each. */
  data: Uint8ClampedArray
}

const JPEG = [0xff, 0xd8, 0xff, 0xc0, 0, 17, 8]
/** Bytes for each pixel at the best quality. */
const WEIGHT = 0.02

function decoded(bytes: Buffer): Pixels {
  if (bytes.readUInt32BE(0) === 0x89504e47) return png(bytes)
  if (bytes.readUInt16BE(0) !== 0xffd8) throw new Error('The source image could not be decoded.')
  const [height, width] = [bytes.readUInt16BE(7), bytes.readUInt16BE(9)]
  return { width, height, data: new Uint8ClampedArray(width * height * 4).fill(128) }
}

function png(bytes: Buffer): Pixels {
  const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
  const start = bytes.indexOf('IDAT')
  const rows = inflateSync(bytes.subarray(start + 4, start + 4 + bytes.readUInt32BE(start - 4)))
  const data = new Uint8ClampedArray(width * height * 4).fill(255)
  let from = 0
  for (let at = 0; at < data.length; at += 4) {
    // Each row begins with the kind of its filter.
    if (at % (width * 4) === 0) from++
    for (let colour = 0; colour < 3; colour++) data[at + colour] = rows[from++] ?? 0
  }
  return { width, height, data }
}

class SimulatedCanvas {
  width = 300
  height = 150
  #pixels: Pixels | undefined

  getContext() {
    return {
      fillStyle: '',
      fillRect: () => {},
      drawImage: (picture: Pixels) => {
        this.#pixels = picture
      },
      getImageData: () => this.#pixels,
    }
  }

  toDataURL(type: string, quality: number): string {
    const bytes = Buffer.alloc(Math.max(11, Math.round(this.width * this.height * WEIGHT * quality)))
    bytes.set(JPEG)
    bytes.writeUInt16BE(this.height, 7)
    bytes.writeUInt16BE(this.width, 9)
    return `data:${type};base64,${bytes.toString('base64')}`
  }
}

/** The only element that our scripts make. */
export const createElement = () => new SimulatedCanvas()

export const createImageBitmap = async (blob: Blob) => ({
  ...decoded(Buffer.from(await blob.arrayBuffer())),
  close: () => {},
})
