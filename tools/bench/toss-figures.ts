import { cpSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DAY, SECOND } from '../../shared/base/time'
import { preparedProduct } from '../../shared/products/testing'
import { categoryRules } from '../../shared/toss/registration/category'
import { leafOf } from '../../shared/toss/registration/category-tables'
import { Dice } from '../../stand-ins/dice'
import { hanaToss, tossStore } from '../../stand-ins/seed'
import { systemClock } from '../../main/base/clock'
import { FakeCatalog } from '../../main/market/products/fake-catalog'
import { fakeRun, poolWith } from '../../main/market/products/registration/fake-run'
import { QUICK_PACE } from '../../main/market/traffic/market-limits'
import { SoldHistories } from '../../main/market/orders/sold-history'
import type { TossCenter } from '../../main/toss/center/toss-center'
import type { TossPage } from '../../main/toss/center/toss-page'
import { makeTossRegistration } from '../../main/toss/registration/make-registration'
import { TrackedProducts } from '../../main/toss/registration/tracked-products'
import { someTossStore, testRegistration, tossPoolOf } from '../testing/toss-registration'
import { tossSetup } from '../testing/toss-setup'
import { tossShop } from '../testing/toss-shop'
import { exportFigures } from './export-figures'
import type { FigureGroup } from './figure'
import { inFolder, medianOf, timed } from './measure'

const { storeId, toss } = tossStore
const { merchantId } = toss
const CATALOG = 20_000
const LEAVES = 9300
const PRODUCTS = 60
const KILLS = 30
/** A product takes about twenty, and the beginning of a run a few more. */
const MOST_CALLS = 60
/** Products that are registered, and orders that are confirmed meanwhile. */
const BESIDE = 40
const ORDERS = 100
const ANSWER_MS = 50
const CREATE = '/v2/shopping-internal/products'

type Setup = Awaited<ReturnType<typeof tossSetup>>

/**
 * What registers products in an application that is killed after some requests: the last one arrives or not, and nobody
 * gets an answer.
 */
function launch(
  files: string,
  { http, governor }: Setup,
  page: TossPage,
  { isLast, now }: { isLast: (call: { path: string; count: number }) => boolean; now: () => number },
) {
  let count = 0
  let isDead = false
  let die = () => {}
  const killed = new Promise<void>((resolve) => (die = resolve))
  const never = () => new Promise<never>(() => {})
  const call: TossPage['call'] = async (path, options) => {
    if (isDead) return never()
    isDead = isLast({ path, count: ++count })
    if (isDead && count % 3 === 0) {
      options?.leaving?.()
      die()
      return never()
    }
    const answer = await page.call(path, options)
    if (!isDead) return answer
    die()
    return never()
  }
  const mortal = new Proxy(page, {
    get(target, name) {
      if (name === 'call') return call
      const value: unknown = Reflect.get(target, name, target)
      return typeof value === 'function' ? value.bind(target) : value
    },
  })
  const clock = { ...systemClock, now, sleep: async () => {} }
  const file = (name: string) => join(files, name)
  const parts = testRegistration()
  parts.api.products = tossPoolOf(PRODUCTS)
  const { products, inspection } = makeTossRegistration({
    ...parts,
    clock,
    file,
    http,
    governor,
    center: {
      // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- registrations only use the page
      products: {
        work: async (_storeId: string, _job: object, task: (own: TossPage) => unknown) => task(mortal),
      } as unknown as TossCenter['products'],
    },
    catalog: new FakeCatalog(),
    tracked: new TrackedProducts({ clock, file }),
    sold: new SoldHistories({ clock, folder: file('sold') }),
    orders: () => [],
  })
  const request = { ids: parts.api.products.map(({ productId }) => productId) }
  return {
    killed,
    async work() {
      await products.registration.register(
        fakeRun(
          { storeId, store: someTossStore, request },
          poolWith(() => parts.api.products),
        ),
      )
      await inspection.pass(storeId, async () => {})
    },
  }
}

export const tossFigures: FigureGroup = {
  'toss-export': () =>
    exportFigures('toss-export', {
      store: tossStore,
      login: hanaToss.email,
      password: hanaToss.password,
      fill({ toss: { products } }) {
        for (let serial = 0; serial < CATALOG; serial++) {
          const code = `QV_W${serial.toString(36).toUpperCase().padStart(6, '0')}`
          products.add(merchantId, { code, name: `수납 바구니 ${serial}`, price: 9900 })
        }
      },
      downloadedAt: ({ toss: { files } }) => files.calls('GET /exports/*')[0]?.time,
      goals: { ms: 3000, megabytes: 150 },
    }),

  /** What a to-do costs that finds everything as it should be. */
  'toss-unchanged': () =>
    inFolder(async (folder) => {
      const setup = await tossSetup()
      const { edits } = tossShop(setup, folder).market.products
      const { id } = setup.products.add(merchantId, { code: 'QV_W0000ZZ', name: '컵', price: 9900 })
      const snapshot = { status: 'available', price: 10_000, shippingFee: 3000, options: [] }
      const sync = () => edits.sync(storeId, String(id), snapshot, tossStore)
      await sync()
      setup.api.forgetCalls()
      await sync()
      const value = setup.api.calls().length
      await setup.close()
      return [{ name: 'toss-unchanged-todo', value, unit: 'requests', goal: 1 }]
    }),

  /** Finds the category of a product among as many as Toss has. */
  async 'toss-category'() {
    const things = '컵 바구니 선반 집게 조명 독서대 장난감 파우치 의자 책상 이불 베개 모자 장갑 우산'.split(
      ' ',
    )
    const kinds = '캠핑 주방 욕실 사무 여행 유아 반려 원목 접이식 대형 미니'.split(' ')
    const leaves = Array.from({ length: LEAVES }, (_, index) => {
      const [thing, kind] = [things[index % things.length], kinds[index % kinds.length]]
      return leafOf(10_000 + index, `생활용품 > ${kind}용품 ${index % 97} > ${kind} ${thing} ${index}`)
    })
    const none = new Map<string, number>()
    const rules = categoryRules({ leaves, naver: none, eleven: none, elevenOverrides: none })
    const category = { id: '1', fullName: '생활/건강>캠핑용품 3>캠핑 컵 300' }
    const product = preparedProduct({ title: '캠핑 컵 300', naver: { category } })
    if (rules.resolveTossCategory(product) === undefined) throw new Error('No category was found')
    const value = await medianOf(31, () => timed(() => rules.resolveTossCategory(product)))
    return [{ name: 'toss-category', value, unit: 'ms', goal: 5 }]
  },

  /** Registers products at Toss while the application is killed again and again. */
  'toss-registration': () =>
    inFolder(async (folder) => {
      const setup = await tossSetup()
      setup.registration.mostPerMinute = Number.POSITIVE_INFINITY
      const dice = new Dice(20_270_104)
      setup.products.appearMs = DAY
      let [late, known] = [0, 0]
      const now = () => Date.now() + late
      const run = async (page: TossPage) => {
        for (let start = 0; start <= KILLS; start++) {
          const files = join(folder, String(start))
          mkdirSync(files, { recursive: true })
          const isFinal = start === KILLS
          const most = isFinal ? Number.POSITIVE_INFINITY : dice.whole(1, MOST_CALLS)
          // The worst moment is one among twenty, so every third application meets it.
          const isWorst = start % 3 === 0 && !isFinal
          // What was never sent is waited for no longer.
          if (isFinal) late = 3 * DAY
          // Toss lists products a while after they were sent.
          const present = setup.products.of(merchantId)
          for (const product of isFinal ? present : present.slice(0, known)) product.listedAt = 0
          if (isFinal) setup.products.appearMs = 0
          known = present.length
          const isLast = ({ path, count }: { path: string; count: number }) =>
            isWorst ? path === CREATE : count === most
          const application = launch(files, setup, page, { isLast, now })
          // Each start finds what the one before has left.
          if (isFinal) await application.work()
          else await Promise.race([application.work(), application.killed])
          cpSync(files, join(folder, String(start + 1)), { recursive: true })
        }
      }
      await setup.access.products.work(storeId, { label: 'bench', priority: 'product' }, run)
      const codes = setup.products
        .of(merchantId)
        .map(({ form }) => form.productManagementCode)
        .filter((code) => /^QV_W0000\d\d$/.test(code))
      await setup.close()
      const distinct = new Set(codes).size
      return [
        {
          name: 'toss-registration-killed-twice',
          value: codes.length - distinct,
          unit: 'products',
          goal: 0,
        },
        { name: 'toss-registration-killed-lost', value: PRODUCTS - distinct, unit: 'products', goal: 0 },
      ]
    }),

  /** Confirms orders while the same account registers products, at the pace of the stand-ins. */
  'toss-orders-beside': () =>
    inFolder(async (folder) => {
      const setup = await tossSetup()
      setup.governor.configure({ pace: QUICK_PACE })
      setup.registration.mostPerMinute = Number.POSITIVE_INFINITY
      const { market, actions, collect } = tossShop(setup, folder)
      const orders = Array.from({ length: ORDERS }, () => setup.orders.addPaid(merchantId))
      await collect()
      setup.api.fail('* /*', { delayMs: ANSWER_MS })
      const products = tossPoolOf(BESIDE)
      const request = { count: BESIDE }
      let isDone = false
      const run = fakeRun(
        { storeId, store: someTossStore, request },
        poolWith(() => products),
      )
      const registration = market.products.registration.register(run).finally(() => (isDone = true))
      const took: number[] = []
      for (const { productOrderNo } of orders) {
        if (isDone) break
        await systemClock.sleep(500)
        const confirm = () => actions.confirmMarketOrders(storeId, [productOrderNo])
        took.push(await timed(() => setup.governor.asUser(confirm)))
      }
      await registration
      await setup.close()
      if (run.result.registered.length !== BESIDE) throw new Error(JSON.stringify(run.result))
      return [
        {
          name: 'toss-order-beside-registration',
          value: Math.max(...took) / SECOND,
          unit: 's',
          goal: 5,
        },
      ]
    }),
}
