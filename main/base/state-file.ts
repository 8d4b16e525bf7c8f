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
 * Files that hold what the application knows between two runs. They are replaced whole: whoever reads one finds the
 * old content or the new, never a piece. Everything is synchronous, so that two writes never overlap and what was
 * written down is on its way to the disk when the next statement runs.
 */

export type Reading<Content> =
  | { state: 'absent' }
  /** It is there, but the system does not hand it out. */
  | { state: 'unreadable'; error: unknown }
  /** Its content is not what we wrote. */
  | { state: 'damaged'; error: unknown }
  | { state: 'read'; content: Content }

export interface WriteOptions {
  /** Waits until the content is on the disk, for what must survive a power failure. */
  flush?: boolean
  /** The same for the folder's entry, for a new file. Windows has no such thing. */
  flushFolder?: boolean
  /** Read and written by the owner only, unless given. */
  mode?: number
}

export interface FileTrouble {
  file: string
  kind: 'unreadable' | 'damaged' | 'unwritten'
  /** Its text may hold a piece of the file. */
  error: unknown
}

const untold: FileTrouble[] = []
const keepForLater = (trouble: FileTrouble): void => void untold.push(trouble)
let tell = keepForLater

/** For the log: hears of every file that fails, those before this call included. What follows is for its owner to say. */
export function onFileTrouble(listener: (trouble: FileTrouble) => void): Unsubscribe {
  tell = listener
  untold.splice(0).forEach(listener)
  return () => {
    tell = keepForLater
  }
}

/** Reads a JSON file. `parse` makes the content of it, and throws where it does not fit. */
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

/** Throws when the file could not be replaced; it then holds what it held before. */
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
    // One left by a killed run would keep its own mode.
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
      // Before it is told: on a full disk the log needs the room.
      rmSync(temporary, { force: true })
    } finally {
      tell({ file, kind: 'unwritten', error })
    }
    throw error
  }
  if (flushFolder && process.platform !== 'win32') flushEntries(dirname(file))
}

/** Keeps a damaged file for whoever can still make something of it, and answers its new name. */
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

/** On Windows a virus scanner or a backup holds a file for a moment, now and then. */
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
