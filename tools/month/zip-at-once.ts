import { Transform } from 'node:stream'
import zlib, { type ZlibOptions } from 'node:zlib'

/** A stream that gives everything at its end. */
function whole(convert: (all: Buffer) => Buffer): Transform {
  const pieces: Buffer[] = []
  return new Transform({
    transform(piece, _encoding, done) {
      pieces.push(piece)
      done()
    },
    flush(done) {
      try {
        done(null, convert(Buffer.concat(pieces)))
      } catch (error) {
        done(error instanceof Error ? error : new Error(String(error)))
      }
    },
  })
}

/**
 * Archives are packed and unpacked in other threads, which take more or less real time. Here that happens at once, or no
 * month would be like another of the same seed.
 */
export function zipAtOnce() {
  const replace = (name: keyof typeof zlib, value: (...given: any[]) => unknown) =>
    Object.defineProperty(zlib, name, { value })
  replace('createInflateRaw', () => whole((all) => zlib.inflateRawSync(all)))
  // Called with `new`, which takes the object that it returns.
  replace('DeflateRaw', function deflateRaw(options: ZlibOptions) {
    return whole((all) => zlib.deflateRawSync(all, options))
  })
  replace('deflateRaw', (all: Buffer, options: ZlibOptions, done: (error: null, packed: Buffer) => void) =>
    queueMicrotask(() => done(null, zlib.deflateRawSync(all, options))),
  )
}
