import { join } from 'node:path'
import { systemClock } from '../../main/base/clock'
import { NotificationInbox } from '../../main/notices/notification-inbox'
import { leaveOpen, someInbox } from '../../renderer/testing/attention'
import { openStage } from '../../renderer/testing/stage'
import { someBackend } from '../../renderer/testing/fake-backend'
import type { InboxSnapshot, LocalNotice } from '../../shared/notices/notice-record'
import type { FigureGroup } from './figure'
import { inFolder, timed } from './measure'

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
      { name: 'attention-drawer-40-stores', value: drawer, unit: 'ms', goal: 16 },
      { name: 'attention-strip-40-accounts', value: strip, unit: 'ms', goal: 16 },
    ]
  },

  /** A day with 3,000 notices, each on its own. The list holds the newest 200 of them. */
  async notices() {
    const notices = Array.from(
      { length: 3000 },
      (_, index): LocalNotice => ({
        notificationId: `notice-${index}`,
        createdAt: Date.now() + index,
        handler: 'human',
        type: 'auto-order',
        title: '자동 발주 보류: 마진 3.2% (기준 10%)',
        body: '주문관리에서 확인하세요',
        storeId: 'store-1',
      }),
    )
    let snapshot: InboxSnapshot = { notifications: [], tasks: [], count: 0 }
    const tasks = await inFolder(async (folder) => {
      const inbox = new NotificationInbox({
        clock: systemClock,
        file: join(folder, 'inbox.json'),
        fetch: async () => ({ items: [] }),
        tasks: { attention: () => [], take: () => [] },
        notice: () => {},
        allows: () => true,
        changed: (next) => (snapshot = next),
      })
      const times: number[] = []
      for (const notice of notices) times.push(await timed(() => inbox.addLocalBatch([notice])))
      return times.toSorted((a, b) => a - b)
    })
    const stage = await openStage()
    const screen = await stage.open()
    await screen.press('알림 0건')
    const inboxes = [snapshot, { ...snapshot, notifications: [] }]
    const page = Number(await screen.page.evaluate(pushTime('notifications:updated', inboxes)))
    await stage.close()
    return [
      // One in a hundred meets a busy disk.
      { name: 'notice-added', value: tasks[2969] ?? Number.NaN, unit: 'ms', goal: 50 },
      { name: 'notices-drawn', value: page, unit: 'ms', goal: 50 },
    ]
  },
}
