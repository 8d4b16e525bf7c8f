import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { codeOf } from './errors'
import type { Unsubscribe } from './events'

/*
 * Files that keep the application's state between runs. A file is always replaced as a whole, so a reader finds the
 * old content or the new, never a part. Everything is synchronous, so that two writes cannot overlap, and the file is
 * written before the next statement runs.
 */

export type Reading<Content> =
  | { state: 'absent' }
  /** The file exists, but cannot be read now. */
  | { state: 'unreadable'; error: unknown }
  /** The file does not contain what we write. */
  | { state: 'damaged'; error: unknown }
  | { state: 'read'; content: Content }

export interface WriteOptions {
  /** Waits until the content is on the disk, for data that must survive a power failure. */
  flush?: boolean
  /** Does the same for the folder's entry of a new file. Has no effect on Windows. */
  flushFolder?: boolean
  /** By default only the owner may read and write the file. */
  mode?: number
}

export interface FileTrouble {
  file: string
  kind: 'unreadable' | 'damaged' | 'unwritten'
  /** Its message may quote a part of the file. */
  error: unknown
}

const untold: FileTrouble[] = []
const keepForLater = (trouble: FileTrouble): void => void untold.push(trouble)
let tell = keepForLater

/**
 * Reports every file that fails to the log, including those before this call. What to do about it is up to the file's
 * owner.
 */
export function onFileTrouble(listener: (trouble: FileTrouble) => void): Unsubscribe {
  tell = listener
  untold.splice(0).forEach(listener)
  return () => {
    tell = keepForLater
  }
}

/** Reads a JSON file. `parse` converts the content, and throws if it is not valid. */
export function readState<Content>(file: string, parse: (json: unknown) => Content): Reading<Content> {
  return readStateBytes(file, (bytes) => parse(JSON.parse(bytes.toString('utf8'))))
}

export function readStateBytes<Content>(file: string, parse: (bytes: Buffer) => Content): Reading<Content> {
  let bytes: Buffer
  try {
    bytes = whenUnlocked(() => readFileSync(file))
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return { state: 'absent' }
    tell({ file, kind: 'unreadable', error })
    return { state: 'unreadable', error }
  }
  try {
    return { state: 'read', content: parse(bytes) }
  } catch (error) {
    tell({ file, kind: 'damaged', error })
    return { state: 'damaged', error }
  }
}

/** Throws when the file could not be replaced. It then keeps its old content. */
export function writeState(file: string, content: unknown, options?: WriteOptions) {
  writeStateBytes(file, JSON.stringify(content), options)
}

export function writeStateBytes(
  file: string,
  content: string | Uint8Array,
  { flush = false, flushFolder = false, mode = 0o600 }: WriteOptions = {},
) {
  const temporary = `${file}.tmp`
  try {
    // A file left by a killed run would keep its old mode.
    rmSync(temporary, { force: true })
    mkdirSync(dirname(file), { recursive: true })
    const descriptor = openSync(temporary, 'wx', mode)
    try {
      writeFileSync(descriptor, content)
      if (flush) fsyncSync(descriptor)
    } finally {
      closeSync(descriptor)
    }
    whenUnlocked(() => renameSync(temporary, file))
  } catch (error) {
    try {
      // Delete it before the failure is reported: if the disk is full, the log needs the space.
      rmSync(temporary, { force: true })
    } finally {
      tell({ file, kind: 'unwritten', error })
    }
    throw error
  }
  if (flushFolder && process.platform !== 'win32') flushEntries(dirname(file))
}

/** Renames a damaged file, so that its content is not lost, and returns its new name. */
export function moveAside(file: string, now: number, mark = 'corrupt'): string {
  let stamp = now
  while (existsSync(`${file}.${mark}-${stamp}`)) stamp++
  const kept = `${file}.${mark}-${stamp}`
  whenUnlocked(() => renameSync(file, kept))
  return kept
}

function flushEntries(folder: string) {
  const descriptor = openSync(folder, 'r')
  try {
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

const WAITS = [5, 10, 20, 40, 80, 160, 320]

/** On Windows a virus scanner or a backup locks files for a moment. */
function whenUnlocked<Result>(work: () => Result): Result {
  for (const wait of WAITS) {
    try {
      return work()
    } catch (error) {
      if (!isLocked(codeOf(error))) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, wait)
    }
  }
  return work()
}

const isLocked = (code: string | undefined) =>
  code === 'EBUSY' || (process.platform === 'win32' && (code === 'EPERM' || code === 'EACCES'))
