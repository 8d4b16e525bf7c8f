import { call, event, record, text } from './define'

const pages = ['new', 'oc-missing', 'inquiries'] as const

/** The views that a notice may lead to. */
export type NoticePage = (typeof pages)[number]

export const app = {
  copyText: call<(text: string) => void>([text]),
  getSettings: call<() => unknown>([]),
  setSettings: call<(patch: Record<string, unknown>) => unknown>([record]),
  onSettingsUpdated: event<unknown>('app:settingsUpdated'),
  onNavigate: event<NoticePage>('app:navigate', (page) => pages.some((known) => known === page)),
}
