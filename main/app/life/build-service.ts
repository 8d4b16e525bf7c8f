import { existsSync } from 'node:fs'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'
import { moveAside, readStateBytes } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

interface ServiceOptions<Service> {
  /** As the log names it. */
  name: string
  /** What it keeps between runs. */
  files: readonly string[]
  clock: Pick<Clock, 'now'>
  build: () => Service
}

/**
 * Builds a service that refuses damaged files, such as an inbox. It is built once more without them; they are moved
 * aside and kept. Where that does not help, or a file cannot be read now, this returns undefined, and the application
 * goes on without the service: add it to nothing then. A service with `keepState` refuses nothing and needs none of
 * this.
 *
 * Never for records that keep us from buying something twice: a service that cannot read those must not work at all.
 */
export function buildService<Service>({
  name,
  files,
  clock,
  build,
}: ServiceOptions<Service>): Service | undefined {
  try {
    return build()
  } catch (error) {
    if (files.some(isUnreadable)) {
      report(name, 'SERVICE_INIT_FAILED', '기능을 시작하지 못했습니다', error)
      return undefined
    }
  }
  try {
    // The file may have been locked for a moment.
    return build()
  } catch (error) {
    report(name, 'SERVICE_FILE_DAMAGED', '기록 파일을 읽지 못해 옆에 두고 새로 시작합니다', error)
  }
  try {
    for (const file of files) if (existsSync(file)) moveAside(file, clock.now())
    return build()
  } catch (error) {
    report(name, 'SERVICE_INIT_FAILED', '기능을 시작하지 못했습니다', error)
    return undefined
  }
}

const isUnreadable = (file: string) => readStateBytes(file, (bytes) => bytes).state === 'unreadable'

function report(operation: string, code: string, message: string, error: unknown) {
  diag.log({ level: 'error', area: 'app', operation, code, message: `${message}: ${messageOf(error)}` })
}
