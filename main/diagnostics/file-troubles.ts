import { HOUR, MINUTE } from '../../shared/base/time'
import { relative } from 'node:path'
import type { Clock } from '../base/clock'
import { codeOf } from '../base/errors'
import type { Unsubscribe } from '../base/events'
import { type FileTrouble, onFileTrouble } from '../base/state-file'
import { diag } from './diag'

/** Some files are read or written every minute. Each trouble is logged again only after this time. */
const AGAIN_MS = HOUR
/** While there is no room, something fails to be saved more often than that. */
const FULL_MS = 10 * MINUTE
const NO_ROOM: readonly unknown[] = ['ENOSPC', 'EDQUOT']

const SAID: Record<FileTrouble['kind'], { code: string; message: string }> = {
  unreadable: { code: 'FILE_UNREADABLE', message: '파일을 열지 못했습니다' },
  damaged: { code: 'FILE_DAMAGED', message: '파일이 손상되어 내용을 읽지 못했습니다' },
  unwritten: { code: 'FILE_NOT_WRITTEN', message: '파일을 저장하지 못했습니다' },
}

/**
 * Logs which files in our folder fail, and how. Of those in a subfolder only that is named, because they may be called
 * after the seller's stores. The error's message is left out, because it may quote the file.
 */
export class FileTroubles {
  readonly #logged = new Map<string, number>()
  #fullAt = Number.NEGATIVE_INFINITY
  readonly stop: Unsubscribe

  constructor(private readonly deps: { clock: Pick<Clock, 'now'>; dataFolder: string }) {
    this.stop = onFileTrouble((trouble) => this.#log(trouble))
  }

  /** What has to be on the disk before it is done is not done then. */
  readonly isDiskFull = (): boolean => this.#isWithin(FULL_MS, this.#fullAt)

  #log({ file, kind, error }: FileTrouble) {
    const { clock, dataFolder } = this.deps
    const now = clock.now()
    const errorCode = codeOf(error)
    if (NO_ROOM.includes(errorCode)) this.#fullAt = now
    const name = relative(dataFolder, file).replace(/[\\/].*$/s, '')
    const key = `${kind} ${file}`
    if (this.#isWithin(AGAIN_MS, this.#logged.get(key))) return
    // Remember it first: logging makes the log save its own file, which may fail in the same way.
    this.#logged.set(key, now)
    const { code, message } = SAID[kind]
    const reason = errorCode === undefined ? '' : ` (${errorCode})`
    diag.log({
      level: 'warn',
      area: 'app',
      operation: 'files',
      code,
      message: `${name} ${message}${reason}`,
      errorCode,
    })
  }

  #isWithin(ms: number, at = Number.NEGATIVE_INFINITY): boolean {
    const age = this.deps.clock.now() - at
    return age >= 0 && age < ms
  }
}
