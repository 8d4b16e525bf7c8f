import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { release, version } from 'node:os'
import type { RuntimeInfo } from '../../../platform/shell'
import type { AppInfo } from '../../../shared/market/automation-lease'
import { codeOf, messageOf } from '../../base/errors'
import { writeStateBytes } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

/** What the backend is told about this copy and its computer. */
export function appInfo(info: RuntimeInfo, file: string, now: number): Omit<AppInfo, 'commands'> {
  return {
    installId: installId(file),
    appVersion: info.version,
    packaged: info.packaged,
    platform: info.platform,
    osName: version(),
    osVersion: release(),
    arch: info.arch,
    startedAt: Math.round(now - info.uptime()),
  }
}

function installId(file: string): string {
  try {
    return readInstallId(file)
  } catch (error) {
    diag.log({
      level: 'warn',
      area: 'app',
      operation: 'install-id',
      code: 'INSTALL_ID_FAILED',
      message: `설치 식별자를 읽거나 쓰지 못했습니다: ${messageOf(error)}`,
    })
    // For this run only: the next one may be able to read the file.
    return randomUUID()
  }
}

/** Throws when the file is there but cannot be read. */
export function readInstallId(file: string): string {
  const known = textIn(file).trim()
  if (/^[A-Za-z0-9-]{1,64}$/.test(known)) return known
  const made = randomUUID()
  writeStateBytes(file, made, { mode: 0o666 })
  return made
}

function textIn(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return ''
    throw error
  }
}
