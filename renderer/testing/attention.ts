import { type StoreSetupInput, storeSetupSteps } from '../../shared/stores/store-setup'
import type { LoginAlertCard } from '../../shared/market/login-alerts'
import type { InboxNotice, InboxSnapshot } from '../../shared/notices/notice-record'
import { NOT_IN_CENTER } from '../../shared/notices/attention'
import type { LocalTask } from '../../shared/tasks/task-record'
import { DAY, MINUTE } from '../../shared/base/time'
import type { FakeBackend } from './fake-backend'

const saved: Omit<StoreSetupInput, 'marketplaceType'> = {
  login: 'logged-in',
  ownerclanUserName: 'moonrabbit',
  hasOwnerclanPassword: true,
  ownerclanVerifiedUser: 'moonrabbit',
  centerSetupSaved: true,
  kakaoNotify: 'all',
  phoneNumber: '010-1234-5678',
  serviceCenterPhone: '02-123-4567',
}

/** Leaves these set-up steps of the store open; the others are done. */
export function leaveOpen(backend: FakeBackend, storeId: string, input: Partial<StoreSetupInput>) {
  const view = backend.setup.find((one) => one.storeId === storeId)
  if (view === undefined) throw new Error(`No store ${storeId}`)
  const { marketplaceType } = view
  view.steps = storeSetupSteps({ ...saved, marketplaceType, ...input })
  view.complete = false
  if (!view.steps.some(({ id, state }) => id === 'ownerclan' && state === 'done')) {
    view.ownerclanSources = backend.stores
      .filter((store) => store.storeId !== storeId)
      .slice(0, 2)
      .map(({ storeId: id, title }) => ({ storeId: id, title, userName: 'moonrabbit' }))
  }
}

const morning = new Date(2026, 2, 11, 9, 5).getTime()

const task = (id: number, more: Partial<LocalTask>, notice: Partial<LocalTask['notification']> = {}) => ({
  taskId: `task-${id}`,
  state: 'manual' as const,
  result: '',
  notification: {
    notificationId: `notice-${id}`,
    createdAt: morning + id * 10 * MINUTE,
    handler: 'system' as const,
    type: 'option.soldout',
    title: '',
    body: '',
    payload: { productName: '내열유리 밀폐용기 5종 세트', itemKey: `W5H2N8${id}` },
    ...notice,
  },
  ...more,
})

const notice = (id: number, more: Partial<InboxNotice>): InboxNotice => ({
  notificationId: `inbox-${id}`,
  createdAt: morning + DAY - id * 1_200_000,
  handler: 'human',
  type: 'order',
  title: '자동 발주 보류: 마진 3.2% (기준 10%)',
  body: '주문관리에서 확인하세요',
  read: false,
  ...more,
})

/** Failed to-dos, to-dos for the seller, and notices of each kind. */
export const someInbox = (): InboxSnapshot => ({
  tasks: [
    task(
      1,
      {
        result:
          '내열유리 밀폐용기 5종 세트 옵션 품절 — 품절 처리 2개, 센터에서 찾지 못한 옵션: 민트 — 센터에서 처리',
        stores: { 'store-3': { state: 'manual', url: 'https://sell.example' } },
      },
      { storeId: 'store-3' },
    ),
    task(
      2,
      {
        state: 'failed',
        result: '자동 처리 실패: 솔방울캠핑: 센터 응답 시간 초과 — 3시간 뒤 자동으로 다시 시도합니다',
        stores: {
          'store-1': {
            state: 'done',
            result: '규조토 발매트 대형 품절 — 삭제 1개, 판매 이력으로 품절(재고 0) 0개',
          },
          'store-5': {
            state: 'manual',
            result:
              '규조토 발매트 대형 품절 — 삭제 0개, 판매 이력으로 품절(재고 0) 0개, 재고 0 저장을 센터가 거절해 판매중지 1개(센터 사유: HTTP 400 · 상품명을 확인해 주세요.) — 센터에서 상품 정보를 고친 뒤 판매를 다시 시작하세요',
            url: 'https://sell.example',
          },
          'store-6': { state: 'skipped', result: NOT_IN_CENTER },
        },
      },
      { type: 'product.soldout', payload: { productName: '규조토 발매트 대형', itemKey: 'W7K1M02' } },
    ),
    task(
      3,
      {
        state: 'failed',
        result:
          "자동 처리 실패: 센터에 변경이 저장되지 않았습니다 — 자동 재시도를 마쳤습니다. 센터에서 확인한 뒤 '다시 시도'를 누르세요",
      },
      { type: 'product.price', payload: { productName: '원목 캠핑 선반', itemKey: 'W2C4P11' } },
    ),
    task(
      4,
      {
        result: '',
        stores: {
          'store-1': { state: 'skipped', result: '오너클랜과 같아 바꿀 것이 없습니다' },
          'store-2': {
            state: 'manual',
            result: [
              '자석 화이트보드 A3 옵션 구성이 바뀌었습니다(단품 → 옵션 2개(우드, 화이트)) — 판매를 멈추었습니다(재고 0). 센터에서 확인하세요',
              '자석 화이트보드 A3 센터에 넣지 못한 옵션: 민트 — 센터에서 처리',
            ].join('\n'),
            url: 'https://sell.example',
          },
        },
      },
      { type: 'option.changed', payload: { productName: '자석 화이트보드 A3', itemKey: 'W9B3F20' } },
    ),
  ],
  notifications: [
    notice(1, {
      notificationId: 'app-update-ready:1.9.0',
      title: '코벨라 업데이트',
      body: '새 버전 1.9.0 준비 완료 — 재시작하면 적용됩니다.\n10분 동안 PC를 쓰지 않으면 자동으로 재시작합니다',
    }),
    notice(2, { storeId: 'store-1' }),
    notice(3, { storeId: 'store-5', title: '상품 등록 방식 변경', body: '', unsupported: true }),
    notice(4, {
      storeId: 'store-7',
      title: '새 주문 3건',
      body: '고래공구에 새 주문이 들어왔습니다.',
      read: true,
    }),
  ],
  count: 3,
})

/** Every third store is logged out. */
export const alertsOf = ({ stores }: FakeBackend): LoginAlertCard[] =>
  stores
    .filter((_, index) => index % 3 === 0)
    .map(({ storeId, title, marketplaceType }) => ({
      kind: 'logged-out',
      key: storeId,
      market: marketplaceType,
      storeId,
      storeIds: [storeId],
      stores: [title],
    }))
