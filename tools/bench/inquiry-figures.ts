import { systemClock } from '../../main/base/clock'
import { SmartstoreInquiries } from '../../main/smartstore/inquiries/smartstore-inquiries'
import { someBackend } from '../../renderer/testing/fake-backend'
import { someInquiries } from '../../renderer/testing/inquiries'
import { openStage } from '../../renderer/testing/stage'
import { stores } from '../../stand-ins/seed'
import { centerSetup, collectorStore } from '../testing/center-setup'
import { drawnKeys, watchKeys } from './drawn-keys'
import type { Figure, FigureGroup } from './figure'
import { median } from './measure'

const INQUIRIES = 2000
const KEYS = 40
const DETAIL = 'POST /u/customerInquiry/inquiryComment/:id'

const figures = (name: string, times: readonly number[]): Figure[] => [
  { name: `inquiries-${name}-key-median`, value: median(times), unit: 'ms', goal: 50 },
  { name: `inquiries-${name}-key-worst`, value: Math.max(...times), unit: 'ms', goal: 100 },
]

export const inquiryFigures: FigureGroup = {
  async inquiries() {
    const stage = await openStage()
    const backend = someBackend()
    backend.inquiries = someInquiries(backend.stores, backend.orders.orders, INQUIRIES)
    const screen = await stage.open({ backend, before: watchKeys('keydown') })
    const { page } = screen
    await screen.press('문의관리')
    await screen.sees('문의 목록')
    /** Presses the keys in turn, and returns how long each took to be drawn. */
    const press = async (keys: readonly ('j' | 'k' | 'Backspace')[]) => {
      await page.evaluate('drawn.length = 0')
      for (let turn = 0; turn < KEYS; turn++) {
        await page.keyboard.press(keys[turn % keys.length] ?? 'j')
        await screen.holds(`drawn.length === ${turn + 1}`)
      }
      return drawnKeys(screen)
    }
    const down = await press(['j'])
    const up = await press(['k'])
    await screen.press('문의 검색')
    const search = await press(['j', 'Backspace'])
    await stage.close()
    return [...figures('j', down), ...figures('k', up), ...figures('search', search)]
  },

  async inquiriesCutShort() {
    const setup = await centerSetup({ browser: true })
    try {
      const store = collectorStore(stores[0])
      setup.questions.addMonth(store.accountId ?? '', { open: 100, answered: 0 })
      const { access: center, session } = setup
      const inquiries = new SmartstoreInquiries({ clock: systemClock, center, session })
      const read = () => inquiries.read(store, 'open', new AbortController().signal)
      const cut = setup.center
        .arrived(DETAIL, 50)
        .then(() => setup.center.fail(DETAIL, { status: 500, body: {} }))
      await read().catch(() => {})
      const mend = await cut
      mend()
      const found = await read()
      const questions = found.filter(({ inquiry }) => inquiry.source === 'customer').length
      const answered = setup.center.calls(DETAIL).filter(({ status }) => status === 200).length
      return [
        {
          name: 'inquiries-read-twice-after-a-cut',
          value: answered - questions,
          unit: 'questions',
          goal: 0,
        },
      ]
    } finally {
      await setup.close()
    }
  },
}
