import type { AppSettings } from '../../shared/account/settings-record'
import type { StoreSettingsView } from '../../shared/stores/store-record'
import { isAppManaged } from '../../shared/stores/stores'
import type { SettingsDrawer } from '../frame/home-parts'
import { ask, dataOf } from '../ui/bridge'
import { settingsPanel } from '../ui/dialogs/settings-panel'
import { element } from '../ui/elements'
import {
  notificationLevelControl,
  notificationPhoneSettings,
  saveNotificationPhones,
  settingLine,
} from '../ui/notification-settings'
import { repaint } from '../ui/repaint'

type Levels = Pick<AppSettings, 'inquiryAppNotify' | 'inquiryKakaoNotify'>

/** Where and how the seller hears of new inquiries. */
export function mountInquirySettings(
  header: HTMLElement,
  settings: AppSettings,
  isCurrent: () => boolean,
): SettingsDrawer {
  let stores: StoreSettingsView[] = []
  let available = false
  const panel = settingsPanel(header, '문의 설정', load)

  async function load() {
    const rows = await dataOf(kovela.stores.list())
    stores = await Promise.all(
      rows.filter(isAppManaged).map(({ storeId }) => dataOf(kovela.stores.getSettings(storeId))),
    )
    const status = await ask(kovela.kakao.status())
    available = status.ok && status.data.available
    draw()
  }

  function draw() {
    if (!isCurrent()) return
    const { inquiryAppNotify, inquiryKakaoNotify } = settings
    const section = element('section')
    section.append(
      element('h3', '알림'),
      settingLine(
        '앱 알림',
        notificationLevelControl('앱 알림', 'inquiry-app-notify', inquiryAppNotify, (level) =>
          saveLevel({ inquiryAppNotify: level }),
        ),
      ),
      settingLine(
        '카카오톡',
        notificationLevelControl('카카오톡', 'inquiry-kakao-notify', inquiryKakaoNotify, (level) =>
          saveLevel({ inquiryKakaoNotify: level }),
        ),
      ),
      element('p', '중요한 것 = 24시간 넘게 답변하지 않은 문의', 'muted small-text'),
      ...notificationPhoneSettings({
        stores,
        level: inquiryKakaoNotify,
        available,
        save: savePhone,
        redraw: draw,
      }),
    )
    repaint(panel.body, () => panel.body.replaceChildren(section))
  }

  function saveLevel(change: Partial<Levels>) {
    const save = async () => void Object.assign(settings, await dataOf(kovela.app.setSettings(change)))
    void panel.save(save, draw)
  }

  function savePhone(text: string) {
    const save = () =>
      saveNotificationPhones(stores, text, async (storeId, patch) => {
        const saved = await dataOf(kovela.stores.saveSettings(storeId, patch))
        stores = stores.map((store) => (store.storeId === storeId ? saved : store))
      })
    void panel.save(save, draw)
  }

  const leave = kovela.kakao.onUpdated((status) => {
    available = status.available
    if (panel.dialog.open) draw()
  })
  return {
    open: panel.open,
    destroy() {
      leave()
      panel.destroy()
    },
  }
}
