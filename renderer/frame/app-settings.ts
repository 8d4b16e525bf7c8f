/*
 * Assembles the settings page from its own rows and from sections that other screens supply
 * through factories. A control saves its change at once, and if the save is refused, show puts
 * every control back to the stored settings. The same show runs when the settings change from
 * outside. Supplied parts are made once with the page and are then told when it opens, when
 * settings change and when it ends.
 */
import type { AppSettings } from '../../shared/account/settings-record'
import { choice } from '../ui/choice'
import { modal } from '../ui/dialogs/work-dialog'
import { button, element } from '../ui/elements'
import type { DataListener } from './home-data'
import { type Home, type HomePage, pagePanel } from './home-parts'
import { settingRow, settingsSection } from './settings-section'

/**
 * The settings that are plain on or off. Each name serves as the key of its row, of its checkbox
 * in the map and of the saved change.
 */
type Switch = 'launchAtLogin' | 'closeToTray' | 'preventSleep' | 'systemNotifications' | 'autoContractReports'

/** On Linux the application ends with its window. */
export const hasTray = () => kovela.platform !== 'linux'
const isMac = () => kovela.platform === 'darwin'
/** What the lid of a laptop does to the setting against sleep. */
const lidNotes: Record<string, string> = {
  darwin: '노트북 덮개를 닫으면 절전 모드로 전환됩니다.',
  win32: '덮개를 닫을 때의 동작은 Windows 전원 설정을 따릅니다.',
}

/** A section of the page that belongs to another screen. */
export interface SettingsPart extends Pick<DataListener, 'settings'> {
  element: HTMLElement
  /** Called whenever the page is opened. */
  open: () => void
  /**
   * Called once per part when the page ends. A part should let go here of whatever it subscribed
   * to.
   */
  end: () => void
}

type MakePart = (home: Home) => SettingsPart

/** The settings of the application on this computer. Each change is saved at once. */
export const appSettingsPage =
  (...others: readonly MakePart[]) =>
  (home: Home): HomePage => {
    const parts = others.map((make) => make(home))
    const { element: page, show } = ownSettings(home)
    page.append(...parts.map((part) => part.element))
    const panel = pagePanel('app-settings')
    panel.append(page)
    return {
      id: 'app-settings',
      panel,
      open() {
        for (const part of parts) part.open()
      },
      settings() {
        show()
        // A part may leave out this handler if it shows nothing that depends on the settings.
        for (const part of parts) part.settings?.()
      },
      end() {
        for (const part of parts) part.end()
      },
    }
  }

function ownSettings({ settings, saveSettings, version, go }: Home) {
  const boxes = new Map<Switch, HTMLInputElement>()

  function show() {
    // Goes over the rows that were really made, so closeToTray is simply absent on a platform
    // without a tray.
    for (const [key, box] of boxes) box.checked = settings[key]
    theme.show(settings.theme)
  }

  async function save(change: Partial<AppSettings>) {
    // A refused change must not look as if it were saved.
    if (!(await saveSettings(change))) show()
  }

  function switchRow(key: Switch, title: string, ...notes: string[]) {
    const box = element('input')
    box.type = 'checkbox'
    box.role = 'switch'
    box.ariaLabel = title
    boxes.set(key, box)
    box.addEventListener('change', () => {
      // Only switching off the automatic start needs a confirmation. Switching it on, and both
      // directions of the other switches, are saved directly.
      if (key !== 'launchAtLogin' || box.checked) void save({ [key]: box.checked })
      else {
        // The browser has already cleared the box. It is set again while the question is open, so
        // that dismissing the dialog leaves it matching the stored setting. Setting it from code
        // raises no change event, so this handler doesn't run again.
        box.checked = true
        askToStopStarting(() => {
          box.checked = false
          void save({ launchAtLogin: false })
        })
      }
    })
    return settingRow(title, notes, box, 'label')
  }

  const theme = choice(
    '테마',
    'theme',
    [
      ['system', '시스템'],
      ['light', '밝게'],
      ['dark', '어둡게'],
    ],
    (chosen) => void save({ theme: chosen }),
  )
  const tray = isMac() ? '메뉴 막대' : '작업 표시줄 알림 영역'
  // Undefined on a platform without an entry, and the sleep row then simply has one note fewer.
  const lid = lidNotes[kovela.platform]
  const page = element('div', undefined, 'settings-page')
  const orders = element('div', undefined, 'button-row')
  orders.append(
    element('p', '주문 관련 설정은 주문관리 화면의 설정 버튼에서 바꿉니다.', 'muted'),
    button('주문 설정 열기', () => go('orders', { settings: true })),
  )
  page.append(
    orders,
    settingsSection(
      '실행·전원',
      switchRow(
        'launchAtLogin',
        '컴퓨터를 켜면 코벨라 자동 실행',
        hasTray()
          ? `창 없이 ${tray}에서 조용히 시작해 주문 수집·자동 처리를 이어갑니다.`
          : '주문 수집·자동 처리를 이어갑니다.',
      ),
      ...(hasTray()
        ? [
            switchRow(
              'closeToTray',
              '창을 닫으면 트레이로',
              `창을 닫아도 ${tray}에 남아 수집·자동 처리를 계속합니다.`,
            ),
          ]
        : []),
      switchRow(
        'preventSleep',
        '컴퓨터 절전 방지',
        '앱이 켜져 있는 동안 컴퓨터가 잠자기로 들어가지 않게 합니다. 화면은 꺼질 수 있습니다.',
        ...(lid ? [lid] : []),
      ),
    ),
    settingsSection(
      '화면',
      settingRow('테마', ['시스템을 고르면 컴퓨터의 밝게·어둡게 설정을 따릅니다.'], theme.element),
    ),
    settingsSection(
      '알림·보고',
      switchRow(
        'systemNotifications',
        '시스템 알림 표시',
        '새 주문·문의와 확인할 일을 컴퓨터 알림으로 띄웁니다.',
      ),
      switchRow(
        'autoContractReports',
        '화면 변경 자동 보고',
        '판매자센터 화면이 바뀌어 점검에 실패하면 코벨라 팀에 자동으로 알립니다.',
      ),
    ),
    settingsSection('버전·업데이트', version.element),
    settingsSection(
      '앱 상태(진단)',
      settingRow(
        '연결·수집 상태',
        ['스토어 연결과 자동 처리 상태를 봅니다. 오류 신고에는 자동으로 함께 전달됩니다.'],
        button('앱 상태 보기', () => go('diagnostics')),
      ),
    ),
  )
  // Must follow the rows and the theme choice: it fills in the checkboxes that switchRow has
  // registered, and uses theme, which can't be read before its declaration has run.
  show()
  return { element: page, show }
}

function askToStopStarting(stop: () => void) {
  const view = modal('자동 실행을 끌까요?')
  view.body.append(
    element('p', '자동 발주·송장 등록·자동 취소·상품 자동 채우기는 코벨라가 실행되어 있어야 진행됩니다.'),
    element('p', '끄면 컴퓨터를 켠 뒤 코벨라를 직접 열기 전까지 자동 처리가 멈춥니다.', 'muted'),
  )
  // stop runs only from this button. Closing the dialog in another way changes nothing, as the
  // caller has already restored its switch.
  view.submit(
    '끄기',
    () => {
      stop()
      view.close()
    },
    true,
  )
}
