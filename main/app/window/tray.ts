import type { Shell, Tray } from '../../../platform/shell'

interface TrayIconDeps {
  shell: Pick<Shell, 'tray' | 'notices'>
  icon: string
  showWindow: () => void
  /** Reads orders, inquiries and notices anew. */
  collect: () => void
  quit: () => void
  /** Gets the number of things that wait for the seller. */
  badge: (count: number) => void
}

export const SIGN_IN_AGAIN = '다시 로그인해 주세요'

/** The application's icon in the tray. With it the application can go on while its window is closed. */
export class TrayIcon {
  #tray: Tray | undefined
  #inquiries = 0
  #manualTasks = 0
  #signInNeeded = false
  #explained = false

  constructor(private readonly deps: TrayIconDeps) {}

  create() {
    const { shell, icon, showWindow, collect, quit } = this.deps
    this.#tray = shell.tray.create({
      icon,
      tooltip: '코벨라',
      menu: [
        { label: '코벨라 열기', click: showWindow },
        { label: '지금 수집', click: collect },
        'separator',
        { label: '종료', click: quit },
      ],
      onClick: showWindow,
    })
    this.#showCounts()
  }

  destroy() {
    this.#tray?.destroy()
    this.#tray = undefined
  }

  isShown(): boolean {
    return this.#tray !== undefined
  }

  /** Whether the application can live on without a window. Tells the person so the first time. */
  staysOpen(): boolean {
    if (this.#tray === undefined) return false
    if (!this.#explained) {
      this.#explained = true
      this.deps.shell.notices.show({
        title: '코벨라',
        body: '코벨라는 트레이에서 계속 주문을 수집합니다',
        onClick: this.deps.showWindow,
      })
    }
    return true
  }

  readonly updateInquiryBadge = (count: number) => {
    this.#inquiries = count
    this.#showCounts()
  }

  readonly updateManualTaskBadge = (count: number) => {
    this.#manualTasks = count
    this.#showCounts()
  }

  /** Says so until somebody is signed in again. */
  signInNeeded(needed: boolean) {
    this.#signInNeeded = needed
    this.#showCounts()
  }

  #showCounts() {
    const count = this.#inquiries + this.#manualTasks
    const parts = [
      '코벨라',
      ...(this.#signInNeeded ? [SIGN_IN_AGAIN] : []),
      ...(this.#inquiries > 0 ? [`미답변 문의 ${this.#inquiries}건`] : []),
      ...(this.#manualTasks > 0 ? [`할 일 ${this.#manualTasks}건`] : []),
    ]
    this.#tray?.setTooltip(parts.join(' · '))
    this.#tray?.setTitle(count > 0 ? String(count) : '')
    this.deps.badge(count)
  }
}
