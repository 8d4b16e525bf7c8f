import { actions } from './actions'
import { app } from './app'
import { agent, mcp } from './assistant'
import { auth } from './auth'
import { automation } from './automation'
import type { Call, IpcResult, PageEvent } from './define'
import { diagnostics } from './diagnostics'
import { errorReports } from './error-reports'
import { inquiries } from './inquiries'
import { kakao } from './kakao'
import { login, loginAlerts } from './login'
import { smartstore, st11, toss } from './markets'
import { notifications } from './notifications'
import { orders } from './orders'
import { productDeletion, productRegistration, productRotate } from './products'
import { stores } from './stores'
import { updates } from './updates'

export type { Call, IpcResult, PageEvent } from './define'

/** All calls of the page and all events for it. The page's `kovela` object is made from it. */
export const contract = {
  updates,
  diagnostics,
  errorReports,
  kakao,
  login,
  loginAlerts,
  auth,
  stores,
  orders,
  inquiries,
  notifications,
  productRegistration,
  productRotate,
  productDeletion,
  smartstore,
  toss,
  st11,
  app,
  actions,
  automation,
  mcp,
  agent,
} satisfies Record<string, Record<string, Call | PageEvent>>

type Contract = typeof contract

type Answer<Work> = Work extends (...args: infer Args) => infer Data
  ? (...args: Args) => Promise<IpcResult<Data>>
  : never

type Listen<Payload> = (listener: (payload: Payload) => void) => () => void

type Method<Entry> =
  Entry extends Call<infer Work>
    ? Answer<Work>
    : Entry extends PageEvent<infer Payload>
      ? Listen<Payload>
      : never

/** The page's `kovela` object. */
export type KovelaBridge = { readonly platform: string } & {
  readonly [Space in keyof Contract]: {
    readonly [Name in keyof Contract[Space]]: Method<Contract[Space][Name]>
  }
}

interface RequestChannel {
  channel: string
  /** The namespace and the method, as the page calls it. */
  space: string
  name: string
  call: Call
}

const entries = Object.entries(contract).flatMap(([space, methods]) =>
  Object.entries<Call | PageEvent>(methods).map(([name, entry]) => ({ space, name, entry })),
)

/** The channel of a call. */
export const channelOf = (space: string, name: string, entry: Call) => entry.channel ?? `${space}:${name}`

export const requestChannels: readonly RequestChannel[] = entries.flatMap(({ space, name, entry }) =>
  entry.kind === 'call' ? [{ channel: channelOf(space, name, entry), space, name, call: entry }] : [],
)

/** The channel of an event, by the namespace and method with which the page listens to it. */
export function eventChannel(space: string, name: string): string {
  const entry = entries.find((one) => one.space === space && one.name === name)?.entry
  if (entry?.kind !== 'event') throw new Error(`The page listens to no ${space}.${name}`)
  return entry.channel
}

export const eventChannels: readonly string[] = entries.flatMap(({ entry }) =>
  entry.kind === 'event' ? [entry.channel] : [],
)

type HandlerOf<Entry> =
  Entry extends Call<infer Work>
    ? Work extends (...args: infer Args) => infer Data
      ? (...args: Args) => Entry extends { ownResult: true } ? Promise<IpcResult<Data>> : Data | Promise<Data>
      : never
    : never

type HandlersOf<Space> = {
  [Name in keyof Space as Space[Name] extends Call ? Name : never]: HandlerOf<Space[Name]>
}

/** What the main process must have: a handler for every call. */
export type Handlers = {
  [Space in keyof Contract as keyof HandlersOf<Contract[Space]> extends never ? never : Space]: HandlersOf<
    Contract[Space]
  >
}

type EventsOf<Space> = { [Name in keyof Space as Space[Name] extends PageEvent ? Name : never]: Space[Name] }

/** The events of the contract, by namespace and method: `Events['orders']['onUpdated']` is its payload. */
export type Events = {
  [Space in keyof Contract]: {
    [Name in keyof EventsOf<Contract[Space]>]: Contract[Space][Name &
      keyof Contract[Space]] extends PageEvent<infer Payload>
      ? Payload
      : never
  }
}
