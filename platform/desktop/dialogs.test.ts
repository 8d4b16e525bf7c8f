import { afterAll, beforeAll, expect, test } from 'vitest'
import { ChromiumAppWindow } from '../chromium/windows/app-window'
import { testBrowser } from '../chromium/test-browser'
import { createDialogs } from './dialogs'
import { displays } from './displays'
import { blankPage, ServicePage } from './service-page'
import { DesktopPrograms } from './programs/programs'

let setup: Awaited<ReturnType<typeof testBrowser>>
const windows: ChromiumAppWindow[] = []

beforeAll(async () => {
  setup = await testBrowser()
})
afterAll(() => setup.close())

const question = {
  title: '나가기',
  message: '<b id="markup">나갈까요?</b>',
  buttons: ['나가기', '머무르기', '</script>'],
  cancelIndex: 1,
}

async function ask(answer: (window: ChromiumAppWindow) => unknown) {
  const dialogs = createDialogs({
    programs: new DesktopPrograms(),
    blankPage: () => blankPage(setup.folder),
    openDialog(options) {
      const window = new ChromiumAppWindow(options, {
        browser: setup.browser,
        blankPage: () => blankPage(setup.folder),
        openOutside() {},
        isLeaving: async () => false,
      })
      windows.push(window)
      return window
    },
    appWindow: () => undefined,
  })
  const answered = dialogs.ask(question)
  const window = windows.at(-1)
  if (!window) throw new Error('No window was opened.')
  await expect.poll(() => window.page.run('document.querySelectorAll("button").length')).toBe(3)
  await answer(window)
  const index = await answered
  await expect.poll(() => window.isDestroyed()).toBe(true)
  return index
}

test('a question answers with the pressed button, and with its way out when its window is closed', async () => {
  const press = (window: ChromiumAppWindow) =>
    window.page.run(
      'setTimeout(() => document.querySelector("#markup") ?? document.querySelectorAll("button")[2].click())',
    )
  expect(await ask(press)).toBe(2)
  expect(await ask((window) => window.close())).toBe(1)
})

test('the browser tells of the screens', async () => {
  const page = new ServicePage({ browser: setup.browser, dataFolder: setup.folder })
  const list = await displays(page)
  page.close()
  expect(list.filter((display) => display.primary)).toHaveLength(1)
  expect(Math.min(...list.map((display) => display.workArea.width))).toBeGreaterThan(100)
})
