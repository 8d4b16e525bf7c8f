import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { fromBufferPromise } from 'yauzl'
import { ZipFile } from 'yazl'

/*
 * Zip archives: spreadsheets are ones, and so are some downloads from the seller centers. They are packed and unpacked
 * piece by piece, so that the application answers meanwhile.
 */

/** A small archive can hold far more than fits into memory. */
const MOST_UNPACKED = 1024 ** 3

/** A file in an archive, which is unpacked each time it is read. */
export interface PackedFile {
  bytes(): Promise<Buffer>
  /** For large files that need not be in memory as a whole. */
  pieces(): Promise<AsyncIterable<Uint8Array>>
}

/** Returns the files by their names, in their order. Rejects when this is no archive, or one that holds too much. */
export async function unzip(archive: Uint8Array): Promise<Map<string, PackedFile>> {
  const { buffer: memory, byteOffset, byteLength } = archive
  const zip = await fromBufferPromise(Buffer.from(memory, byteOffset, byteLength))
  const files = new Map<string, PackedFile>()
  let size = 0
  for await (const entry of zip.eachEntry()) {
    // Reading a file fails when it is longer than this says.
    size += entry.uncompressedSize
    if (size > MOST_UNPACKED) throw new Error('The archive holds too much')
    const pieces = () => zip.openReadStreamPromise(entry)
    const isFolder = entry.fileName.endsWith('/')
    if (!isFolder) files.set(entry.fileName, { pieces, bytes: async () => buffer(await pieces()) })
  }
  return files
}

/** Packs files in this order. Their content may still come into being while the first of it is packed. */
export async function zip(
  files: Iterable<readonly [name: string, content: Iterable<Uint8Array> | AsyncIterable<Uint8Array>]>,
): Promise<Buffer> {
  const archive = new ZipFile()
  const failed = new Promise<never>((_resolve, reject) => {
    for (const [name, content] of files) {
      archive.addReadStreamLazy(name, (open) => open(undefined, Readable.from(content).on('error', reject)))
    }
  })
  archive.end()
  return Promise.race([buffer(archive.outputStream), failed])
}
