import { DAY, MINUTE } from '../../shared/base/time'
import type { MarketArea } from '../../shared/market/marketplace'
import { seller, stores } from '../../stand-ins/seed'
import type { LoggedCall } from '../../stand-ins/server'
import type { SimulatedSession } from '../simulated/session'
import type { SimulatedWindow } from '../simulated/window'
import { loginCookie } from '../testing/stand-in-shell'
import { Computer } from './computer'
import { type Login, loginsOf } from './events/logins'
import { sendLogin } from './login-pages'
import type { Wellness } from './wellness'
import { listingsOf } from './listings'
import type { Shop, World } from './world'

/** Its oldest products make room for new ones each night. */
export const [, exchanging] = stores

const other = {
  email: 'sora@sorashop.example',
  password: 'sora-kovela-1!',
  name: '한소라',
  phone: '010-0000-7777',
}

/** The person who works with the application. */
export class Seller {
  readonly computer: Computer
  /** Since when the application does all that it can do by itself. */
  servedSince = Infinity
  /** Somebody else is signed in, or was the last. */
  hasLent = false
  /** Logs in by form, from which the application learns the accounts. */
  typesAccounts = false
  /** Until somebody is there again, nobody logs in to this marketplace. */
  neglects: MarketArea | undefined
  #isOpening = false
  /** Ends the next try to sign in. */
  #stopTrying = () => {}
  /** What is logged in where, by browser session. */
  readonly #logins = new Map<string, Login>()
  /** Where nobody has logged in on this computer yet. */
  #unknown: Login[] | undefined
  /** The account that the next new window is for. */
  #next: Login | undefined

  constructor(
    private readonly world: World,
    private readonly wellness: Wellness,
    arrived: (call: LoggedCall) => void = () => {},
  ) {
    this.computer = new Computer({
      world,
      name: `PC ${++world.computers}`,
      logIn: (window, session) => this.#logIn(window, session),
      crashed: () => this.#startAgain(),
      arrived,
    })
  }

  /** The first morning with the application. */
  async setUp() {
    await this.open()
    await this.logInEverywhere()
    await this.#setUpProducts()
    const enabledAt = this.world.time.now()
    this.servedSince = enabledAt
    const autoOrder = { enabled: true, minMarginRate: 0, enabledAt }
    await this.does('app:setSettings', {
      autoOrderStores: Object.fromEntries(this.world.shops.map(({ storeId }) => [storeId, autoOrder])),
    })
  }

  /** To all marketplaces that this computer doesn't know yet. */
  async logInEverywhere() {
    // The page shows no stores before somebody has signed in, which takes the backend.
    if ((await this.does('auth:restore')) === undefined) return
    this.#unknown ??= loginsOf(this.world)
    for (const login of this.#unknown.slice()) {
      this.#next = login
      if (await this.does(`${login.market}:loginNewAccount`)) {
        this.#unknown.splice(this.#unknown.indexOf(login), 1)
      }
    }
  }

  /** What new products need: addresses, delivery terms, and how many there shall be. */
  async #setUpProducts() {
    const { shops } = this.world
    const fills: Record<string, unknown> = {}
    for (const shop of shops) {
      const { storeId, market } = shop
      const { length } = listingsOf(this.world, shop).filter(
        // Only SmartStore tells how many products there are. Elsewhere those count that the application has registered.
        ({ state, code }) => state !== 'other' && (market === 'smartstore' || /^QV_\w{7}$/.test(code)),
      )
      // It gets as many new ones as it loses, and nothing else brings them.
      if (storeId !== exchanging.storeId) {
        fills[storeId] = { enabled: true, mode: 'count', count: length + 5 }
      }
      await this.#chooseDelivery(storeId, market)
    }
    const autoRotateStores = { [exchanging.storeId]: { enabled: true, intervalDays: 1, count: 5 } }
    await this.does('app:setSettings', { autoFillStores: fills, autoRotateStores })
  }

  async #chooseDelivery(storeId: string, market: Shop['market']) {
    if (market === 'smartstore') {
      const book = await this.does('stores:naverAddresses', storeId)
      await this.does('stores:saveNaverAddresses', storeId, {
        releaseAddressId: book?.releaseAddresses[0]?.id,
        returnAddressId: book?.refundExchangeAddresses[0]?.id,
      })
    } else if (market === 'toss') {
      const { returns } = (await this.does('stores:tossTemplates', storeId)) ?? {}
      await this.does('stores:saveTossTemplates', storeId, { exchangeRefundTemplateId: returns?.[0]?.id })
      await this.does('stores:createTossDeliveryTemplate', storeId, {
        name: '코벨라 배송',
        deliveryCompanyId: 2,
      })
    } else {
      const { selection } = (await this.does('stores:st11Addresses', storeId)) ?? {}
      await this.does('stores:saveSt11Addresses', storeId, selection)
    }
  }

  /** Whether the seller can use the application now. */
  get isAtWork(): boolean {
    return this.computer.state === 'on' && !this.#isOpening && !this.hasLent
  }

  /** What is due while the computer is off, asleep or lent is done later, not forgotten. */
  async untilAtWork() {
    while (!this.isAtWork) {
      await new Promise<void>((resolve) => this.world.time.after(MINUTE, resolve))
    }
  }

  /** Answers all questions that the application shows. */
  async answerQuestions(answer: string) {
    if (!this.isAtWork) return
    const { inquiries } = (await this.does('inquiries:get')) ?? {}
    for (const { key } of inquiries ?? []) {
      await this.does('inquiries:answer', key, answer)
    }
  }

  /** Starts the application, and signs in where it does not remember that. */
  async open() {
    if (this.computer.state !== 'off') return
    this.#isOpening = true
    try {
      await this.computer.start()
      await this.signInAgain()
    } catch (error) {
      // The power may fail again at once.
      if (this.computer.state !== 'off') throw error
    } finally {
      this.#isOpening = false
    }
  }

  async signInAgain() {
    if (this.computer.state !== 'on') return
    try {
      const user = await this.computer.call('auth:restore')
      if (user?.email === seller.email) this.#isIn()
      else await this.#signIn()
    } catch {
      // While the backend is away, the application itself tries it again, but with the one who was signed in.
      if (this.hasLent) await this.#signIn()
    }
  }

  /** Tries it until it works: the computer may be off, the backend away, or the power fail meanwhile. */
  async #signIn() {
    this.#stopTrying()
    this.#stopTrying = this.world.time.after(10 * MINUTE, () => void this.#signIn())
    if (this.computer.state !== 'on') return
    // The application remembers the other seller, also after a restart.
    if (this.hasLent) await this.does('auth:signOut')
    if (await this.does('auth:signIn', seller.email, seller.password, true)) this.#isIn()
  }

  #isIn() {
    this.hasLent = false
    this.#stopTrying()
  }

  /** Lets another seller use the application on this computer, who cannot sign in while the backend is away. */
  async lend(): Promise<{ isIn: boolean; giveBack: () => Promise<void> }> {
    this.hasLent = true
    await this.does('auth:signOut')
    const { email, password, name, phone } = other
    const entered =
      (await this.does('auth:signIn', email, password, false)) ??
      (await this.does('auth:signUp', email, password, name, phone, false))
    const giveBack = async () => {
      if (this.hasLent) await this.#signIn()
    }
    return { isIn: entered !== undefined, giveBack }
  }

  /** Switches one setting of a store on or off, as soon as the seller is at work and the application can save it. */
  async switchAutoOrder(storeId: string, enabled: boolean): Promise<void> {
    await this.untilAtWork()
    const { autoOrderStores } = (await this.does('app:getSettings')) ?? {}
    if (autoOrderStores !== undefined) {
      const enabledAt = this.world.time.now()
      const setting = { ...autoOrderStores[storeId], enabled, ...(enabled && { enabledAt }) }
      const patch = { autoOrderStores: { ...autoOrderStores, [storeId]: setting } }
      if (await this.does('app:setSettings', patch)) return
    }
    await new Promise<void>((resolve) => this.world.time.after(10 * MINUTE, resolve))
    return this.switchAutoOrder(storeId, enabled)
  }

  /** Adds some products to a store, as the application proposes them. */
  async registerProducts(storeId: string, count: number) {
    if (!this.isAtWork) return
    const preview = await this.does('actions:previewRandomProducts', storeId, { count })
    const codes = preview?.candidates.map(({ productId }: { productId: string }) => productId)
    if (codes?.length > 0) await this.does('actions:registerReviewedProducts', storeId, codes)
  }

  /** Clicks the cards that ask for a login. */
  async logInWhereAsked() {
    if (!this.isAtWork) return
    const { cards } = (await this.does('login:alerts')) ?? {}
    const isNeglected = (storeId: string) =>
      this.world.shops.some((shop) => shop.storeId === storeId && shop.market === this.neglects)
    for (const { kind, storeId } of cards ?? []) {
      if (isNeglected(storeId)) continue
      if (kind === 'logged-out' || kind === 'two-factor' || kind === 'wrong-password')
        await this.does('smartstore:login', storeId)
    }
  }

  /** Asks as the application's page does, and reads what it answers. */
  async does(channel: string, ...args: unknown[]): Promise<any> {
    const answer = await this.tries(channel, ...args)
    return answer instanceof Error ? undefined : answer
  }

  /** The same, but returns the error with which it has failed. */
  async tries(channel: string, ...args: unknown[]): Promise<any> {
    const { history } = this.world
    try {
      const answer = await this.computer.call(channel, ...args)
      history.add(`seller: ${channel} ${JSON.stringify(args)}`)
      return answer
    } catch (error) {
      history.add(`seller: ${channel} ${JSON.stringify(args)} → ${String(error)}`)
      return error
    }
  }

  /** After a power failure somebody comes by and switches it on. */
  #startAgain() {
    const over = this.wellness.trouble('the power fails')
    this.world.time.after(this.world.dice.whole(1, 20) * MINUTE, async () => {
      await this.open()
      over()
    })
  }

  async #logIn(window: SimulatedWindow, session: SimulatedSession) {
    const login = this.#logins.get(session.partition) ?? this.#next
    if (login === undefined) return
    this.#logins.set(session.partition, login)
    if (this.typesAccounts) {
      window.page.tell('login-form', JSON.stringify({ ...login.account, act: 'sent' }))
      await sendLogin(this.world, window.page, login.account)
      return
    }
    const expires = Math.floor((this.world.time.now() + 400 * DAY) / 1000)
    await session.cookies.set({ ...loginCookie(login.cookie()), expires })
    const enter = async () => {
      // Without a network the person tries it again.
      const again = () => void this.world.time.after(MINUTE, () => void enter())
      if (!window.isDestroyed()) await window.page.load(login.page).catch(again)
    }
    await enter()
  }
}
