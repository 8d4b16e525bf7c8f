import type { AppSettings } from '../../../shared/account/settings-record'
import type { MarketArea } from '../../../shared/market/marketplace'
import { isFilled, isPaused } from '../../../shared/products/keeping/fill'
import { entryOf } from '../../../shared/stores/per-store'
import { diag } from '../../diagnostics/diag'
import type { AutomationLeaseManager } from '../../market/automation-lease'
import type { ProductOperations } from '../../market/product-operations'
import { refusal, type RegistrationOptions } from '../../market/products/registration/registration'
import type { RegistrationRecords } from './records'

export const REGISTRATION_HELD =
  '센터 화면 변경 감지로 자동 상품 등록을 멈추었습니다. 앱 상태에서 확인하세요.'

type Automatic = RegistrationOptions['automatic']

interface RegistrationGuardDeps {
  lease: Pick<AutomationLeaseManager, 'standing' | 'waitForOwner' | 'automationStopMessage'>
  getSettings: () => AppSettings
  records: RegistrationRecords
  productOperations: ProductOperations
}

/**
 * Says whether a registration may go on. Runs ask again before each step, so that whatever the seller switches off takes
 * effect at once. A person's own run is stopped by a deletion only.
 */
export class RegistrationGuard {
  constructor(private readonly deps: RegistrationGuardDeps) {}

  /** Throws the reason. `market` is where the run works, once that is known. */
  check(storeId: string, automatic: Automatic, market?: MarketArea) {
    this.checkAutomatic(storeId, automatic, market)
    if (this.deps.productOperations.centerProductOperation(storeId) === 'delete') {
      throw refusal('상품 삭제가 진행 중이라 등록할 수 없습니다. 끝난 뒤 다시 시도하세요.')
    }
  }

  /** Waits while nobody knows which computer does the automatic work, however long that takes. */
  async wait(storeId: string, automatic: Automatic) {
    const { lease, records } = this.deps
    if (automatic === undefined || lease.standing() !== 'unconfirmed') return
    const record = records.get(storeId)
    const say = (waiting: string | undefined) => record && records.report(record, { waiting })
    say('서버 연결을 기다리는 중 — 연결되면 이어서 등록합니다')
    try {
      await lease.waitForOwner()
    } finally {
      say(undefined)
    }
  }

  /** Throws only what stops automatic runs. */
  checkAutomatic(storeId: string, automatic: Automatic, market?: MarketArea) {
    if (automatic === undefined) return
    const { lease, getSettings } = this.deps
    const standing = lease.standing()
    if (standing !== 'owner') throw refusal(lease.automationStopMessage(standing, '상품 등록을'))
    if (market !== undefined && diag.blocked(market, 'product-register')) {
      throw refusal(REGISTRATION_HELD)
    }
    const settings = getSettings()
    if (isPaused(settings, storeId)) throw refusal('자동 등록을 일시 중지했습니다.')
    if (automatic === 'rotate') {
      const isOn = entryOf(settings.autoRotateStores, storeId)?.enabled
      if (!isOn) throw refusal('정기 교체가 꺼져 상품 등록을 중단했습니다.')
    } else if (!isFilled(settings, storeId)) {
      throw refusal('자동 채우기가 꺼져 상품 등록을 중단했습니다.')
    }
  }
}
