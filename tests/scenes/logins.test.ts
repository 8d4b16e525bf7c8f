import { expect } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import { marketAreas as markets, marketplacesByArea } from '../../shared/market/marketplace'
import { doriNaver, hanaNaver, hanaSt11, hanaToss } from '../../stand-ins/seed'
import { type Login, loginsOf } from '../../tools/month/events/logins'
import type { Day } from './day'
import { scene } from './scene'

/** What the phone has heard of lost logins. */
const callsIn = ({ backend }: Day['world']) =>
  backend.account.kakao.sent.filter(({ productName }) => String(productName).startsWith('[로그인]'))

/** How often somebody has tried to log in by form. */
const timesSent = ({ sentLogins }: Day['world'], { account }: Login) =>
  sentLogins.filter(({ username }) => username === account.username).length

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

scene(
  'a center that breaks down after it knew no login is not asked every minute',
  async ({ world, pass, collect }) => {
    const { smartstore, toss, st11, time } = world
    const sites = { smartstore: smartstore.sites, toss: toss.sites, st11: st11.sites }
    const all = Object.values(sites).flat()
    const ends = all.map((site) => site.fail('* /*', { status: 401, body: {} }))
    time.after(5 * MINUTE, () => {
      ends.forEach((end) => end())
      for (const site of all) site.fail('* /*', { status: 503 })
    })
    await collect()
    const asked = () => Object.values(sites).map((own) => own.flatMap((site) => site.calls('* /*')).length)
    const before = asked()
    await pass(5 * HOUR)
    expect(Math.max(...asked().map((count, market) => count - before[market]!))).toBeLessThan(300)
  },
)

scene(
  'whoever logs in again at an idle computer reads that the one that works may need it, too',
  async ({ world, pass, secondComputer }) => {
    const other = await secondComputer()
    other.computer.sleep()
    for (const login of loginsOf(world)) if (login.name !== doriNaver.naverId) login.end()
    await pass(HOUR)
    other.computer.wake()
    await pass(20 * MINUTE)
    await other.logIn()
    const told = (await other.told()).filter((text) => text.startsWith('자동 처리는'))
    expect(
      told.map((text) => markets.find((market) => text.includes(marketplacesByArea[market].name))),
    ).toEqual(markets.toReversed())
  },
)

scene(
  'nobody is told to look after their network while our own server is broken',
  async ({ pass, fails, told }) => {
    for (const status of [503, 429]) {
      fails('backend', 'everything', { status }, HOUR)
      await pass(2 * HOUR)
    }
    const stops = (await told()).filter((text) => text.startsWith('자동 처리가 멈춰 있습니다'))
    expect(stops).toEqual([
      expect.stringContaining('코벨라 서버에'),
      expect.stringContaining('코벨라 서버에'),
    ])
  },
)

scene(
  'a computer that lacks a login does not take the work from one that has it when it is opened',
  async ({ world, shop, supplier, pass, secondComputer }) => {
    for (const market of markets) {
      const ends = world[market].sites.map((site) => site.fail('* /*', { status: 401 }))
      const other = await secondComputer()
      ends.forEach((end) => end())
      await other.restart()
      const order = shop(market).order()
      await pass(2 * HOUR)
      expect(supplier.boughtFor(order), market).toHaveLength(1)
      await world.time.passUntil(other.computer.quit(), MINUTE)
    }
  },
)

scene(
  'a refused password is sent twice at most, and a corrected one logs in at once',
  async ({ world, shop, seller, computer, supplier, pass, savesAccounts, restart }) => {
    await savesAccounts()
    computer.isAlone = true
    const logins = markets.map((market) => loginsOf(world).find((login) => login.market === market)!)
    const sent = () => logins.map((login) => timesSent(world, login))
    for (const login of logins) login.end()
    world.smartstore.account(hanaNaver.naverId).password = 'new'
    world.toss.account(hanaToss.email).password = 'new'
    world.st11.account(hanaSt11.loginId).password = 'new'
    world.sentLogins.length = 0
    const orders = markets.map((market) => shop(market).order())
    for (let start = 0; start < 4; start++) {
      await pass(2 * HOUR)
      await restart()
    }
    expect(sent()).toEqual([2, 2, 2])
    for (const [index, { account }] of logins.entries()) {
      await seller.smartstore.saveCredential(shop(markets[index]!).storeId, account.username, 'new')
    }
    await pass(10 * MINUTE)
    expect(sent()).toEqual([3, 3, 3])
    expect(orders.map((order) => supplier.boughtFor(order).length)).toEqual([1, 1, 1])
  },
)

scene(
  'logins that another browser ends every hour come back every few hours, and the seller hears of it once',
  async ({ world, computer, pass, told, savesAccounts }) => {
    await savesAccounts()
    computer.isAlone = true
    const logins = loginsOf(world)
    world.sentLogins.length = 0
    for (let hour = 0; hour < 14; hour++) {
      for (const login of logins) login.end()
      await pass(HOUR)
    }
    const sent = logins.map((login) => timesSent(world, login))
    // Four in the first four hours.
    expect(Math.min(...sent)).toBeGreaterThanOrEqual(4 + 2)
    expect(Math.max(...sent)).toBeLessThanOrEqual(4 + 4)
    const titles = (await told()).map((text) => text.split(':')[0])
    expect(titles.filter((title) => title === '로그인이 자꾸 끊깁니다')).toHaveLength(logins.length)
    expect(titles.filter((title) => title === '이 PC에서 자동 처리를 멈췄습니다')).toHaveLength(1)
  },
)

scene(
  'of two computers that wake without a login the idle one gives way',
  async ({ world, shop, computer, supplier, pass, told, savesAccounts, secondComputer }) => {
    await savesAccounts()
    const other = await secondComputer()
    await other.savesAccounts()
    world.hasOneLoginEach = true
    for (const one of [computer, other.computer]) {
      one.isAlone = true
      one.sleep()
    }
    await pass(8 * HOUR)
    for (const login of loginsOf(world)) login.end()
    for (const one of [computer, other.computer]) one.wake()
    other.computer.wrongMs = 10 * MINUTE
    const orders = markets.map((market) => shop(market).order())
    await pass(HOUR)
    expect(orders.map((order) => supplier.boughtFor(order).length)).toEqual([1, 1, 1])
    await pass(4 * HOUR)
    world.sentLogins.length = 0
    await pass(4 * HOUR)
    expect(world.sentLogins).toEqual([])
    expect((await told()).filter((text) => text.startsWith('로그인이 자꾸 끊깁니다'))).toEqual([])
  },
)
