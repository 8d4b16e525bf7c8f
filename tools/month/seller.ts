import { DAY } from '../../shared/base/time'
import { doriNaver, hanaNaver, hanaSt11, hanaToss, seller } from '../../stand-ins/seed'
import { CENTER as SMARTSTORE } from '../../stand-ins/smartstore/hosts'
import { OFFICE } from '../../stand-ins/st11/hosts'
import { CENTER as TOSS } from '../../stand-ins/toss/hosts'
import type { SimulatedSession } from '../simulated/session'
import type { SimulatedWindow } from '../simulated/window'
import { loginCookie } from '../stand-in-shell'
import { Computer } from './computer'
import type { World } from './world'

/** The person who works with the application. */
export class Seller {
  readonly computer: Computer
  /** What is logged in where, by browser session. */
  readonly #logins = new Map<string, Login>()
  /** The orders of which the application has said that they need a person. */
  readonly #orders = new Set<string>()
  /** The account that the next new window is for. */
  #next: Login | undefined

  constructor(private readonly world: World) {
    this.computer = new Computer({
      world,
      logIn: (window, session) => this.#logIn(window, session),
      arrived: (call) => world.heard(call),
    })
  }

  /** The first evening with the application. */
  async setUp() {
    await this.open()
    const { smartstore, toss, st11 } = this.world
    const logins: [channel: string, login: Login][] = [
      ...[hanaNaver, doriNaver].map(({ naverId }): [string, Login] => [
        'smartstore:loginNewAccount',
        { cookie: () => smartstore.logIn(naverId), page: `${SMARTSTORE}/#/home/dashboard` },
      ]),
      ['toss:loginNewAccount', { cookie: () => toss.logIn(hanaToss.email), page: TOSS }],
      ['st11:loginNewAccount', { cookie: () => st11.logIn(hanaSt11.loginId), page: OFFICE }],
    ]
    for (const [channel, login] of logins) {
      this.#next = login
      // oxlint-disable-next-line no-await-in-loop -- a person does one after the other
      await this.#does(channel)
    }
    const enabledAt = this.world.time.now()
    const autoOrder = { enabled: true, minMarginRate: 0, enabledAt }
    await this.#does('app:setSettings', {
      autoOrderStores: Object.fromEntries(this.world.shops.map(({ storeId }) => [storeId, autoOrder])),
    })
  }

  /** Starts the application, and signs in where it does not remember that. */
  async open() {
    await this.computer.start()
    const user = await this.computer.call('auth:restore')
    if (!user) await this.computer.call('auth:signIn', seller.email, seller.password, true)
  }

  /** Reads what the application has told, on the phone and in the notification centre. */
  async readNews() {
    for (const { event, orderNo } of this.world.backend.account.kakao.sent) {
      if (event !== 'new_orders' && event !== 'auto_order_success')
        this.#orders.add(lastDigits(String(orderNo)))
    }
    if (this.computer.state !== 'on') return
    const board = await this.computer.call('orders:get')
    for (const { storeId, state, message } of board.stores) {
      if (state === 'error') this.world.history.add(`board: ${storeId} ${message}`)
    }
    const inbox = await this.computer.call('notifications:get')
    for (const { orderSeverity, notificationId, body } of inbox.notifications) {
      if (orderSeverity !== 'important') continue
      for (const [number] of `${notificationId} ${body}`.matchAll(/\d{6,}/g))
        this.#orders.add(lastDigits(number))
    }
  }

  /** Whether the application has said that this order needs a person. */
  readonly knowsOf = (orderNo: string) => this.#orders.has(lastDigits(orderNo))

  async #does(channel: string, ...args: unknown[]) {
    const answer = await this.computer.call(channel, ...args).catch((error: unknown) => error)
    this.world.history.add(
      `seller: ${channel} ${JSON.stringify(args)} → ${answer instanceof Error ? answer.message : 'ok'}`,
    )
    return answer
  }

  async #logIn(window: SimulatedWindow, session: SimulatedSession) {
    const login = this.#logins.get(session.partition) ?? this.#next
    if (login === undefined) return
    this.#logins.set(session.partition, login)
    const expires = Math.floor((this.world.time.now() + 30 * DAY) / 1000)
    await session.cookies.set({ ...loginCookie(login.cookie()), expires })
    if (!window.isDestroyed()) await window.page.load(login.page)
  }
}

/** Notices name orders by them. */
const lastDigits = (orderNo: string) => orderNo.slice(-6)

interface Login {
  cookie: () => { name: string; value: string; domain: string }
  /** Where the marketplace leads after the login. */
  page: string
}
