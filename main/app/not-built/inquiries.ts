import type { InquiriesSnapshot } from '../../../shared/inquiries/inquiry-record'
import type { AppContext } from '../app-context'
import type { Life } from '../open-life'
import type { RoomHandlers } from '../room-handlers'

export type EmptyInquiries = ReturnType<typeof emptyInquiries>

/** Keeps the place of the inquiries, which are not built: there never are any. */
export function emptyInquiries({ emit }: AppContext, life: Life) {
  let manualOnly = true
  const snapshot = (): InquiriesSnapshot => ({ running: false, manualOnly, stores: [], inquiries: [] })
  const publish = () => emit('inquiries', 'onUpdated', snapshot())
  const automatic = (on: boolean) => {
    manualOnly = !on
    publish()
  }
  life.add({ start: publish, stop: () => automatic(false), automatic })
  const refreshInquiries = async (_storeId?: string) => {}
  return {
    refreshInquiries,
    clearStoreInquiries(_storeId: string, _removeStore?: boolean) {},
    handlers: {
      inquiries: { get: snapshot, refresh: refreshInquiries },
    } satisfies RoomHandlers,
  }
}
