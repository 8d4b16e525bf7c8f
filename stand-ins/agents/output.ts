import { writeSync } from 'node:fs'

/**
 * Writes one JSON object a line. Pieces end in the middle of letters, as they may on a pipe, and the last line has no
 * end.
 */
export function jsonLines() {
  let isFirst = true
  return (value: object) => {
    const bytes = Buffer.from(`${isFirst ? '' : '\n'}${JSON.stringify(value)}`)
    isFirst = false
    const middle = bytes.findIndex((byte) => byte > 0xe0) + 1 || 1
    for (const piece of [bytes.subarray(0, middle), bytes.subarray(middle)]) writeAll(piece)
  }
}

function writeAll(bytes: Uint8Array) {
  let left = bytes
  while (left.length > 0) {
    try {
      left = left.subarray(writeSync(1, left))
    } catch (error) {
      // The reader is slow.
      if (!(error instanceof Error && 'code' in error && error.code === 'EAGAIN')) throw error
    }
  }
}
