import type { CDPSession } from 'puppeteer-core'
import type { BrowserProcess } from '../parts'
import type { SavedSession } from './session-file'
import { OriginPage } from './session-page'

const putItems = `(items) => {
  for (const [key, value] of items) localStorage.setItem(key, value)
}`

/** Copies of the local storage of the origins that a session keeps, updated by the change events of its pages. */
export class KeptStorage {
  readonly #kept = new Set<string>()
  readonly #origins = new Map<string, Map<string, string>>()

  constructor(private readonly onChange: () => void) {}

  keep(origins: readonly string[]): void {
    for (const origin of origins) this.#kept.add(new URL(origin).origin)
  }

  /** Fills the copies from an earlier run. */
  restore(saved: SavedSession['storage']): void {
    for (const [origin, items] of saved) this.#origins.set(origin, new Map(items))
  }

  saved(): SavedSession['storage'] {
    return [...this.#origins].map(([origin, items]) => [origin, [...items]])
  }

  clear(): void {
    this.#origins.clear()
  }

  /** Writes the copies into a new context, before its first page opens. */
  async fill(browser: BrowserProcess, contextId: string): Promise<void> {
    const filled = [...this.#origins].filter(([origin, items]) => this.#kept.has(origin) && items.size > 0)
    await Promise.all(
      filled.map(async ([origin, items]) => {
        const page = await OriginPage.open(browser, contextId, origin)
        await page.run(putItems, [...items]).finally(() => page.close())
      }),
    )
  }

  watch(page: CDPSession, isCurrent: () => boolean): void {
    const change = (
      { isLocalStorage, storageKey }: { isLocalStorage: boolean; storageKey?: string },
      apply: (items: Map<string, string>) => void,
    ) => {
      // The key of a frame inside another site names both sites. That is a separate storage, which we do not keep.
      const origin = storageKey?.replace(/\/$/, '')
      if (!isLocalStorage || origin === undefined || !this.#kept.has(origin) || !isCurrent()) return
      const items = this.#origins.get(origin) ?? new Map<string, string>()
      this.#origins.set(origin, items)
      apply(items)
      this.onChange()
    }
    page.on('DOMStorage.domStorageItemAdded', ({ storageId, key, newValue }) =>
      change(storageId, (items) => items.set(key, newValue)),
    )
    page.on('DOMStorage.domStorageItemUpdated', ({ storageId, key, newValue }) =>
      change(storageId, (items) => items.set(key, newValue)),
    )
    page.on('DOMStorage.domStorageItemRemoved', ({ storageId, key }) =>
      change(storageId, (items) => items.delete(key)),
    )
    page.on('DOMStorage.domStorageItemsCleared', ({ storageId }) =>
      change(storageId, (items) => items.clear()),
    )
    page.send('DOMStorage.enable').catch(() => {})
  }
}
