import { cpSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DEFAULT_APP_SETTINGS } from '../../shared/account/app-settings'
import { Dice } from '../../stand-ins/dice'
import { hanaSt11, st11Store } from '../../stand-ins/seed'
import { standInSt11 } from '../../stand-ins/st11'
import { systemClock } from '../../main/base/clock'
import { unpacedGovernor } from '../../main/market/traffic/unpaced-governor'
import { FakeCatalog } from '../../main/market/products/fake-catalog'
import { fakeRun, poolWith } from '../../main/market/products/registration/fake-run'
import type { St11Center } from '../../main/st11/center/st11-center'
import { makeSt11Registration } from '../../main/st11/registration/make-registration'
import { poolOf, settingsOf } from '../../main/st11/registration/testing'
import { buildSt11Workbook } from '../../main/st11/registration/workbook'
import { directPage } from '../testing/st11-direct'
import type { FigureGroup } from './figure'
import { inFolder, medianOf, timed } from './measure'

const PRODUCTS = 300
const KILLS = 30
/** A file of 20 products takes about 100, with all that comes before and after it. */
const MOST_CALLS = 130

const store = settingsOf(st11Store)
const { storeId } = store
const delivery = { sendAddressSeq: 12, returnAddressSeq: 21, sendCloseTemplateNo: 7001 }
const settings = {
  ...DEFAULT_APP_SETTINGS,
  st11Delivery: { [storeId]: { ...delivery, returnFee: 2500, exchangeFee: 5000 } },
}

const pool = poolOf(PRODUCTS, { st11: { category: { id: '1011' } } })

/**
 * What registers products in an application that is killed after some requests: the last one arrives, but nobody gets the
 * answer.
 */
function launch(
  files: string,
  isLast: (call: { url: string; count: number }) => boolean,
  st11: ReturnType<typeof standInSt11>,
) {
  let count = 0
  let isDead = false
  let die = () => {}
  const killed = new Promise<void>((resolve) => (die = resolve))
  const never = () => new Promise<never>(() => {})
  const page = directPage(st11)
  const call = async (...request: Parameters<typeof page.call>) => {
    if (isDead) return never()
    isDead = isLast({ url: request[0], count: ++count })
    const answer = await page.call(...request)
    if (!isDead) return answer
    die()
    return never()
  }
  const { completions, products } = makeSt11Registration({
    registrations: { get: () => undefined, report() {} },
    clock: { ...systemClock, sleep: async () => {} },
    file: (name) => join(files, name),
    governor: unpacedGovernor(),
    center: {
      // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- registrations only call the page
      work: (async (_storeId: string, _job: object, task: (own: object) => unknown) =>
        task({ ...page, call })) as unknown as St11Center['work'],
    },
    getSettings: () => settings,
    catalog: new FakeCatalog(),
    pendingProductPreparation: () => [],
  })
  const request = { ids: pool.map(({ productId }) => productId) }
  return {
    killed,
    async work() {
      await completions.resume(storeId)
      await products.registration.register(
        fakeRun(
          { storeId, store, request },
          poolWith(() => pool),
        ),
      )
      await completions.resume(storeId)
    },
  }
}

export const st11Figures: FigureGroup = {
  /** Writes the office's form for as many products as it takes. */
  async 'st11-workbook'() {
    const row = { 상품명: '캠핑 컵', 판매가: 21_400, 상세설명: '<p>상세설명</p>', 닉네임: '하나생활' }
    const rows = Array.from({ length: 20 }, (_, index) => ({ ...row, '판매자 상품코드': `QV_W${index}` }))
    // The first one loads the library.
    await buildSt11Workbook(rows)
    const value = await medianOf(9, () => timed(() => buildSt11Workbook(rows)))
    return [{ name: 'st11-workbook-20-products', value, unit: 'ms', goal: 100 }]
  },

  /** Registers products at 11번가 while the application is killed again and again. */
  'st11-registration': () =>
    inFolder(async (folder) => {
      const st11 = standInSt11()
      const own = st11.products.get(hanaSt11.sellerNo) ?? []
      own.length = 0
      const dice = new Dice(20_270_103)
      // Each start finds what the one before has left.
      for (let start = 0; start <= KILLS; start++) {
        const files = join(folder, String(start))
        mkdirSync(files, { recursive: true })
        const most = start === KILLS ? Number.POSITIVE_INFINITY : dice.whole(1, MOST_CALLS)
        // The worst moment is one among a hundred, so every third application meets it.
        const isWorst = start % 3 === 0 && start < KILLS
        const application = launch(
          files,
          ({ url, count }) => (isWorst ? url.includes('uploadBulkProduct') : count === most),
          st11,
        )
        const done = application.work()
        if (start === KILLS) await done
        else await Promise.race([done, application.killed])
        // The next one finds the files as the killed application has left them.
        cpSync(files, join(folder, String(start + 1)), { recursive: true })
      }
      const distinct = new Set(own.map(({ sellerPrdCd }) => sellerPrdCd))
      const isComplete = (product: (typeof own)[number]) =>
        st11.details.of(product).detailContent.detail.includes('캠핑 컵')
      const figure = (name: string, value: number) => ({
        name: `st11-registration-killed-${name}`,
        value,
        unit: 'products',
        goal: 0,
      })
      return [
        figure('twice', own.length - distinct.size),
        figure('lost', PRODUCTS - distinct.size),
        figure('incomplete', own.filter((product) => !isComplete(product)).length),
      ]
    }),
}
