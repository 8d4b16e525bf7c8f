import { LoginStage } from '../login-stage'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeClock } from '../../../base/fake-clock'
import { recordedLog } from '../../../diagnostics/recorded-log'
import { AutoLoginRun } from './auto-login'
import { type FakeLoginWindow, fakeLoginWindow } from '../fake-login-window'

let logged = recordedLog()
beforeEach(() => {
  logged = recordedLog()
})
const told = () => logged.map(({ code, message }) => (code === 'AUTO_LOGIN_REVEAL' ? message : code))

const NOT_FINISHED = '로그인 제출 후 20초 내에 완료되지 않아 창을 표시합니다.'

function begin() {
  const clock = fakeClock()
  const login = fakeLoginWindow()
  const popup = fakeLoginWindow()
  const calls: string[] = []
  const run = new AutoLoginRun({
    clock,
    area: 'toss',
    window: login.window,
    popups: new Set([popup.window]),
    loginSignalChanged() {},
    stage: new LoginStage(),
    shown: () => void calls.push('shown'),
    gaveUp: () => void calls.push('gave up'),
  })
  run.armFormTimeout()
  const click = vi.fn(async () => true)
  return { clock, login, popup, run, click, calls }
}

const shown = ({ done }: FakeLoginWindow) => done.filter((what) => what === 'show').length

test('submits a page once, and shows the window when the login does not finish', async () => {
  const { clock, login, popup, run, click } = begin()
  void run.submit(login.page, click)
  void run.submit(login.page, click)
  await clock.advance(399)
  expect(click).not.toHaveBeenCalled()
  await clock.advance(1)
  void run.submit(login.page, click)
  await clock.advance(19_999)
  expect([click.mock.calls.length, run.hidden, shown(login)]).toEqual([1, true, 0])
  await clock.advance(1)
  expect([run.hidden, run.awaitingPerson, shown(login), shown(popup)]).toEqual([false, true, 1, 1])
  run.reveal('다시')
  run.succeed()
  expect(told()).toEqual(['AUTO_LOGIN_START', NOT_FINISHED])
  run.dispose()
  expect([run.awaitingPerson, clock.pending()]).toEqual([false, 0])
})

test('a click that found nothing leaves the page free, and without a form in time it gives up', async () => {
  const { clock, login, run, click, calls } = begin()
  click.mockResolvedValueOnce(false).mockRejectedValueOnce(new Error('navigated'))
  for (let tries = 0; tries < 2; tries++) {
    void run.submit(login.page, click)
    await clock.advance(400)
    expect(run.canSubmit(login.page)).toBe(true)
  }
  run.armFormTimeout()
  await clock.advance(14_200)
  expect([run.hidden, run.isUnsent, calls]).toEqual([true, true, ['gave up']])
  expect(told()).toEqual(['AUTO_LOGIN_START', 'AUTO_LOGIN_NO_FORM'])
})

test('a page that stops in the middle of the click, with a message, may have sent the form', async () => {
  const { clock, login, run, click, calls } = begin()
  click.mockReturnValueOnce(new Promise(() => {}))
  void run.submit(login.page, click)
  await clock.advance(15_000)
  expect([run.hidden, run.isUnsent, run.awaitingPerson, calls]).toEqual([false, false, true, ['shown']])
})

test('a step to the next page gives that page the whole time, and its own click', async () => {
  const { clock, login, popup, run, click } = begin()
  await clock.advance(14_000)
  expect(await run.advanceStep(login.page, click)).toBe(true)
  expect(await run.advanceStep(login.page, click)).toBe(false)
  await clock.advance(14_000)
  void run.submit(popup.page, click)
  await clock.advance(1_400)
  expect([click.mock.calls.length, run.hidden]).toEqual([2, true])
  run.succeed()
  run.dispose()
  await clock.advance(60_000)
  expect(run.hidden).toBe(true)
  expect(told()).toEqual(['AUTO_LOGIN_START', 'AUTO_LOGIN_SUCCESS'])
})

test.each<[string, (begun: ReturnType<typeof begin>) => void]>([
  ['the person takes over', ({ run }) => run.reveal('사용자가 로그인 창을 열었습니다.')],
  ['the login ends', ({ run }) => run.dispose()],
  ['the page goes', ({ login }) => login.window.destroy()],
])('never clicks when %s in the moment before', async (_when, happens) => {
  const begun = begin()
  void begun.run.submit(begun.login.page, begun.click)
  await begun.clock.advance(200)
  happens(begun)
  await begun.clock.advance(60_000)
  expect(begun.click).not.toHaveBeenCalled()
  expect(shown(begun.login)).toBeLessThan(2)
  expect(begun.clock.pending()).toBe(0)
})
