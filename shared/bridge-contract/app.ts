import { call, event, listOf, record, text } from './define'
import type { AppSettings } from '../account/settings-record'
import { type NoticePage, noticePages } from '../notices/notice-record'

export const app = {
  copyText: call<(text: string) => void>([text]),
  /** Copies rows of cells for a spreadsheet. */
  copyTable: call<(rows: string[][]) => void>([listOf(listOf(text))]),
  /** Shows the folder into which the seller puts SmartStore's form. */
  openDataFolder: call<() => void>([]),
  getSettings: call<() => AppSettings>([]),
  setSettings: call<(patch: Record<string, unknown>) => AppSettings>([record]),
  onSettingsUpdated: event<AppSettings>('app:settingsUpdated'),
  /** How many inquiries and tasks wait for the seller. */
  onOpenCount: event<number>('app:openCount'),
  onNavigate: event<NoticePage>('app:navigate', (page) => noticePages.some((known) => known === page)),
}
