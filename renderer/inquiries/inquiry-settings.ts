import type { AppSettings } from '../../shared/account/settings-record'
import type { SettingsDrawer } from '../frame/home-parts'
import { dataOf } from '../ui/bridge'
import { settingsPanel } from '../ui/dialogs/settings-panel'
import { element } from '../ui/elements'
import {
  notificationLevelControl,
  notificationPhoneSettings,
  settingLine,
} from '../ui/notifications/notification-settings'
import { notifiedStores } from '../ui/notifications/notified-stores'
import { repaint } from '../ui/repaint'

type Levels = Pick<AppSettings, 'inquiryAppNotify' | 'inquiryKakaoNotify'>

/** Where and how the seller hears of new inquiries. */
export function mountInquirySettings(
  header: HTMLElement,
  settings: AppSettings,
  isCurrent: () => boolean,
): SettingsDrawer {
  const panel = settingsPanel(header, '문의 설정', load)
  const stores = notifiedStores(() => {
    if (panel.dialog.open) draw()
  })

  async function load() {
    await stores.load()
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
        stores: stores.list,
        level: inquiryKakaoNotify,
        available: stores.available,
        save: (text) => void panel.save(() => stores.savePhone(stores.list, text), draw),
        redraw: draw,
      }),
    )
    repaint(panel.body, () => panel.body.replaceChildren(section))
  }

  function saveLevel(change: Partial<Levels>) {
    const save = async () => void Object.assign(settings, await dataOf(kovela.app.setSettings(change)))
    void panel.save(save, draw)
  }

  return {
    open: panel.open,
    destroy() {
      stores.leave()
      panel.destroy()
    },
  }
}
