import { leaveOpen, someInbox } from '../../renderer/testing/attention'
import { openStage } from '../../renderer/testing/stage'
import { someBackend } from '../../renderer/testing/fake-backend'
import type { FigureGroup } from './figure'

/** Median of the milliseconds that the page takes to draw an event. The payloads alternate, so that it has to redraw. */
const pushTime = (channel: string, payloads: readonly unknown[]) => `(() => {
  const payloads = ${JSON.stringify(payloads)}
  const times = Array.from({ length: 21 }, (_, push) => {
    const start = performance.now()
    tellPage('${channel}', payloads[push % payloads.length])
    document.body.getBoundingClientRect()
    return performance.now() - start
  })
  return times.sort((a, b) => a - b)[10]
})()`

export const attentionFigures: FigureGroup = {
  async attention() {
    const stage = await openStage()
    const backend = someBackend({ stores: 40 })
    backend.inbox = someInbox()
    for (const { storeId } of backend.stores) leaveOpen(backend, storeId, { hasOwnerclanPassword: false })
    const screen = await stage.open({ backend })
    // The notification centre opens by itself for stores with open set-up steps.
    await screen.sees('그다음:')
    const inboxes = [backend.inbox, { ...backend.inbox, notifications: [] }]
    const drawer = Number(await screen.page.evaluate(pushTime('notifications:updated', inboxes)))
    const cards = backend.stores.map(({ storeId, title, marketplaceType }) => ({
      kind: 'logged-out',
      key: storeId,
      market: marketplaceType,
      storeId,
      stores: [title],
    }))
    const alerts = [{ cards }, { cards: [] }]
    const strip = Number(await screen.page.evaluate(pushTime('login:alerts-updated', alerts)))
    await stage.close()
    return [
      { name: 'attention-drawer-40-stores', value: drawer, unit: 'ms', goal: 'under 16' },
      { name: 'attention-strip-40-accounts', value: strip, unit: 'ms', goal: 'under 16' },
    ]
  },
}
