import { randomUUID } from 'node:crypto'
import type { ConvertedStoreSettings, Store } from '../../shared/stores/store-record'
import type { KovelaUser } from '../../shared/account/user'
import type { ServerNotification } from '../../shared/notices/server-notification'
import { type Call, Refusal, type Site, json } from '../server'
import type { Command, Lease } from './automation'
import type { ErrorReport } from './error-reports'

/** All data that the backend has of one seller. */
export interface Account {
  user: KovelaUser
  password: string
  stores: Store[]
  /** By store id: settings of the web edition for the stores that it runs. */
  webSettings: Map<string, ConvertedStoreSettings>
  /** Version 0 until a computer has sent the first settings. */
  appSettings: { version: number; settings: Record<string, unknown> | null }
  lease: Lease | undefined
  commands: Command[]
  /** Oldest first. */
  notifications: ServerNotification[]
  diagnosticReports: unknown[]
  /** Newest first. */
  errorReports: ErrorReport[]
  stockReports: unknown[]
  kakao: { available: boolean; sent: Record<string, unknown>[] }
}

export type BackendSite = Site<Account>

export function newAccount(user: Omit<KovelaUser, 'userId'>, password: string): Account {
  return {
    user: { userId: `user-${randomUUID()}`, ...user },
    password,
    stores: [],
    webSettings: new Map(),
    appSettings: { version: 0, settings: null },
    lease: undefined,
    commands: [],
    notifications: [],
    diagnosticReports: [],
    errorReports: [],
    stockReports: [],
    kakao: { available: true, sent: [] },
  }
}

export const refusal = (status: number, code: string, message: string) =>
  new Refusal(json({ code, message }, status))

/** Whether all of them are texts with content. */
export const areTexts = (...values: readonly unknown[]) =>
  values.every((value) => typeof value === 'string' && value !== '')

/** The sender's account. A call without a token gets another error than one whose session has ended. */
export function accountOf({
  session,
  headers,
}: Pick<Call<Account, unknown>, 'session' | 'headers'>): Account {
  if (session) return session
  throw headers.authorization === undefined
    ? refusal(401, 'SESSION_REQUIRED', '로그인이 필요합니다.')
    : refusal(401, 'SESSION_INVALID', '세션이 만료되었습니다.')
}

/** One page of a list, with the cursor for the next. */
export function pageOf<Item>(items: readonly Item[], { cursor, limit = '100' }: Record<string, string>) {
  const from = Number(cursor ?? 0)
  const end = from + Number(limit)
  // Otherwise the list would look empty.
  if (!(end > from)) throw refusal(400, 'PAGE_INVALID', '목록 위치를 확인하세요.')
  const hasMore = end < items.length
  return { items: items.slice(from, end), hasMore, cursor: hasMore ? String(end) : null }
}
