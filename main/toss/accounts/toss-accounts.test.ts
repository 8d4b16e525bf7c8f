import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { BrowserSession } from '../../../platform/shell'
import { fakeClock } from '../../base/fake-clock'
import { filesIn } from '../../base/state-file'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { unpacedGovernor } from '../../market/traffic/unpaced-governor'
import { openTossGuard } from '../session'
import { TossAccounts } from './toss-accounts'

const folder = mkdtempSync(join(tmpdir(), 'toss-accounts-'))
afterEach(() => {
  configureDiagnostics()
  rmSync(folder, { recursive: true, force: true })
})

test('a login counts although the disk is too full to keep it', async () => {
  const log = recordedLog()
  const clock = fakeClock()
  const flush = () => Promise.reject(new Error('ENOSPC: no space left on device'))
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what a finished login uses of a session
  const session = { cookies: { flush } } as unknown as BrowserSession
  const accounts = new TossAccounts({
    file: filesIn(folder),
    clock,
    governor: unpacedGovernor(clock),
    guard: openTossGuard(clock),
    shell: { session: () => session },
  })
  const slot = accounts.slots.create()
  await accounts.loggedIn(slot, { merchantUserId: 1, merchants: [] })
  expect(slot.loggedInAt).toBe(clock.now())
  expect(log.map(({ code }) => code)).toContain('COOKIE_SAVE_FAILED')
})
