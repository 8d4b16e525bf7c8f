import { DAY, MINUTE } from '../../shared/base/time'
import { doriNaver, hanaNaver, hanaSt11, hanaToss, seller } from '../../stand-ins/seed'
import { CENTER as SMARTSTORE } from '../../stand-ins/smartstore/hosts'
import { OFFICE } from '../../stand-ins/st11/hosts'
import { CENTER as TOSS } from '../../stand-ins/toss/hosts'
import type { SimulatedSession } from '../simulated/session'
import type { SimulatedWindow } from '../simulated/window'
import { loginCookie } from '../stand-in-shell'
import { Computer } from './computer'
import type { Wellness } from './wellness'
import type { World } from './world'

interface Login {
  cookie: () => { name: string; value: string; domain: string }
  /** Where the marketplace leads after the login. */
  page: string
}

/** The person who works with the application. */
export class Seller {
  readonly computer: Computer
  /** What is logged in where, by browser session. */
  readonly #logins = new Map<string, Login>()
  /** The account that the next new window is for. */
  #next: Login | undefined

  constructor(
    private readonly world: World,
    private readonly wellness: Wellness,
  ) {
    this.computer = new Computer({
      world,
      logIn: (window, session) => this.#logIn(window, session),
      crashed: () => this.#startAgain(),
    })
  }

  /** The first morning with the application. */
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
      await this.does(channel)
    }
    const enabledAt = this.world.time.now()
    const autoOrder = { enabled: true, minMarginRate: 0, enabledAt }
    await this.does('app:setSettings', {
      autoOrderStores: Object.fromEntries(this.world.shops.map(({ storeId }) => [storeId, autoOrder])),
    })
  }

  /** Starts the application, and signs in where it does not remember that. */
  async open() {
    if (this.computer.state !== 'off') return
    await this.computer.start()
    await this.signInAgain()
  }

  async signInAgain() {
    if (this.computer.state !== 'on') return
    const user = await this.computer.call('auth:restore')
    if (!user) await this.does('auth:signIn', seller.email, seller.password, true)
  }

  /** Clicks the cards that ask for a login. */
  async logInWhereAsked() {
    if (this.computer.state !== 'on') return
    const { cards } = await this.computer.call('login:alerts')
    for (const { kind, storeId } of cards) {
      // oxlint-disable-next-line no-await-in-loop -- a person does one after the other
      if (kind === 'logged-out' || kind === 'two-factor') await this.does('smartstore:login', storeId)
    }
  }

  /** Asks as the application's page does, and reads what it answers. */
  async does(channel: string, ...args: unknown[]): Promise<any> {
    const { history } = this.world
    try {
      const answer = await this.computer.call(channel, ...args)
      history.add(`seller: ${channel} ${JSON.stringify(args)}`)
      return answer
    } catch (error) {
      history.add(`seller: ${channel} ${JSON.stringify(args)} → ${String(error)}`)
      return undefined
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
    const expires = Math.floor((this.world.time.now() + 60 * DAY) / 1000)
    await session.cookies.set({ ...loginCookie(login.cookie()), expires })
    if (!window.isDestroyed()) await window.page.load(login.page)
  }
}
