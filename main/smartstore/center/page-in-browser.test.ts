/*
 * Uses a real browser, because a script that never yields can't be imitated without one. Both
 * stores share an account, so the second can start only after the first has given it back.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { WebPage } from '../../../platform/shell'
import { stores } from '../../../stand-ins/seed'
import { INIT } from '../../../stand-ins/smartstore/test-caller'
import { centerSetup } from '../../../tools/testing/center-setup'

const [living, camping] = stores
let setup: Awaited<ReturnType<typeof centerSetup>>

beforeAll(async () => {
  setup = await centerSetup({ browser: true })
})
afterAll(() => setup.close())

test('a page that hangs gives the account back in time, and ends with its work', async () => {
  let stuck: WebPage | undefined
  const work = setup.withCenterSession(living.storeId, ({ run }) =>
    run((page) => {
      stuck = page.page
      // The endless loop blocks the page's own timers too, so the limit has to be kept from
      // outside the page.
      return page.centerCall('(() => { for (;;); })()', { limitMs: 300 })
    }),
  )
  const next = setup.withCenterSession(camping.storeId, ({ run }) => run((page) => page.request(INIT)))
  await expect(work).rejects.toMatchObject({ message: '센터 응답 시간 초과', cls: 'upstream' })
  // A page stuck in a loop can't be used again and must be gone.
  expect(stuck?.isDestroyed()).toBe(true)
  expect(await next).toMatchObject({ channelName: camping.title })
})
