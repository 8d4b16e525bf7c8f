import { expect } from 'vitest'
import { HOUR } from '../../shared/base/time'
import { loginsOf } from '../../tools/month/events/logins'
import type { Day } from './day'
import { scene } from './scene'

/** What the phone has heard of lost logins. */
const callsIn = ({ backend }: Day['world']) =>
  backend.account.kakao.sent.filter(({ productName }) => String(productName).startsWith('[로그인]'))

scene(
  'the phone hears once of each login that is lost at night, also when no other is left',
  async ({ world, pass, logIn }) => {
    const logins = loginsOf(world)
    for (const login of logins) login.end()
    await pass(2 * HOUR)
    expect(callsIn(world)).toHaveLength(logins.length)
    await logIn()
    await pass(2 * HOUR)
    expect(callsIn(world)).toHaveLength(logins.length)
  },
)
