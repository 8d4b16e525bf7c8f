import { HOUR } from '../../shared/base/time'
import { relative } from 'node:path'
import type { Clock } from '../base/clock'
import { codeOf } from '../base/errors'
import type { Unsubscribe } from '../base/events'
import { type FileTrouble, onFileTrouble } from '../base/state-file'
import { diag } from './diag'

/** Some files are read or written every minute. Each trouble is logged again only after this time. */
const AGAIN_MS = HOUR

const SAID: Record<FileTrouble['kind'], { code: string; message: string }> = {
  unreadable: { code: 'FILE_UNREADABLE', message: '파일을 열지 못했습니다' },
  damaged: { code: 'FILE_DAMAGED', message: '파일이 손상되어 내용을 읽지 못했습니다' },
  unwritten: { code: 'FILE_NOT_WRITTEN', message: '파일을 저장하지 못했습니다' },
}

/**
 * Logs which files in our folder fail, and how. Of those in a subfolder only that is named, because they may be called
 * after the seller's stores. The error's message is left out, because it may quote the file.
 */
export function logFileTroubles(clock: Pick<Clock, 'now'>, dataFolder: string): Unsubscribe {
  const logged = new Map<string, number>()
  return onFileTrouble(({ file, kind, error }) => {
    const name = relative(dataFolder, file).replace(/[\\/].*$/s, '')
    const now = clock.now()
    const age = now - (logged.get(`${kind} ${file}`) ?? Number.NEGATIVE_INFINITY)
    if (age >= 0 && age < AGAIN_MS) return
    // Remember it first: logging makes the log save its own file, which may fail in the same way.
    logged.set(`${kind} ${file}`, now)
    const errorCode = codeOf(error)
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
  })
}
