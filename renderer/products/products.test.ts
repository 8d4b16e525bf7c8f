import { beforeEach, expect, test } from 'vitest'
import type { DeletionProgress } from '../../shared/products/keeping/deletion-record'
import { leaveOpen } from '../testing/attention'
import { someBackend } from '../testing/fake-backend'
import { done, refused } from '../testing/order-actions'
import { registrationOf, somePlan, someResult } from '../testing/products'
import { refusing, type Screen } from '../testing/screen'
import { stage } from '../testing/test-stage'

let screen: Screen
beforeEach(async () => {
  screen = await stage.open()
  await screen.press('상품관리')
  await screen.sees('센터 등록 제한')
})

const deletion: DeletionProgress = {
  storeId: 'store-1',
  state: 'running',
  stage: 'deleting',
  batches: 3,
  batchesDone: 1,
  deleted: 100,
  failed: 0,
  uncertain: 0,
  skipped: 0,
  startedAt: 1,
}

test('forty stores with long names leave everything within reach in the smallest window', async () => {
  const backend = someBackend({ stores: 40 })
  for (const store of backend.stores)
    store.title += ' 생활용품 대용량·도매가 공식 직영 특가관 전국 무료배송 스마트 마켓 서울본점'
  const busy = await stage.open({ backend })
  await busy.page.setViewport({ width: 960, height: 600 })
  await busy.press('상품관리')
  await busy.sees('센터 등록 제한')
  expect(await busy.outOfReach()).toBe('')
})

test('registers the pasted codes, and only one run at a time works in a store', async () => {
  await screen.press('오너클랜 상품번호')
  await screen.type('오너클랜 상품번호', 'w123abc, W123ABC w456de')
  await screen.sees('잘못된 코드: W456DE')
  await screen.type('오너클랜 상품번호', 'f')
  await screen.press('2개 등록')
  await screen.press('상품 등록')
  await screen.sees('등록 준비 중')
  expect(screen.calls('actions.registerByOwnerclanCodes')).toEqual([['store-1', ['W123ABC', 'W456DEF']]])
  await screen.sees('상품 등록 진행 중')

  // Neither another store's run nor the end of an earlier one changes anything here.
  const earlier = registrationOf('store-1', { state: 'done', startedAt: 1, result: someResult })
  await screen.tell('productRegistration', 'onUpdated', earlier)
  await screen.sees('등록 준비 중')
  await screen.tell('productRegistration', 'onUpdated', registrationOf('store-2', { state: 'done' }))
  await screen.tell('productRegistration', 'onUpdated', registrationOf('store-1'))
  await screen.sees('업로드 중… 요청 10개')
  await screen.tell(
    'productRegistration',
    'onUpdated',
    registrationOf('store-1', { state: 'failed', error: '센터 응답 시간 초과', result: someResult }),
  )
  await screen.sees('등록하지 못했습니다: 센터 응답 시간 초과')
  await screen.sees('등록 8개 · 실패 1개 · 제외 1개 · 교체 0개')
  await screen.misses('상품 등록 진행 중')
})

test('a run that began before the seller asked for something is followed to its end', async () => {
  await screen.press('10개 등록')
  await screen.press('상품 등록')
  await screen.sees('등록 준비 중')
  const run = registrationOf('store-1', { automatic: true, startedAt: 1 })
  await screen.tell('productRegistration', 'onUpdated', run)
  await screen.sees('자동 채우기 · 업로드 중')
  await screen.tell('productRegistration', 'onUpdated', { ...run, state: 'done', result: someResult })
  await screen.sees('자동 채우기 · 등록 완료')
  await screen.misses('상품 등록 진행 중')
})

test('what was left out can be read while the products still get their search texts', async () => {
  const run = registrationOf('store-1', {
    state: 'done',
    enrichRunning: true,
    enrichTotal: 8,
    result: someResult,
  })
  await screen.tell('productRegistration', 'onUpdated', run)
  await screen.press('실패·제외 목록 (2개)')
  await screen.sees('극세사 주방 행주')
  await screen.tell('productRegistration', 'onUpdated', { ...run, enrichDone: 5 })
  await screen.sees('검색정보 반영 중 5/8개')
  await screen.sees('극세사 주방 행주')
})

test('what an earlier run still reports leaves the candidates at hand', async () => {
  await screen.press('등록 전 목록 확인')
  await screen.press('후보 10개 보기')
  await screen.sees('10개 중 10개 선택')
  const earlier = registrationOf('store-1', { state: 'done', startedAt: 1, result: someResult })
  await screen.tell('productRegistration', 'onUpdated', earlier)
  await screen.press('취소')
  await screen.press('목록 보기')
  await screen.sees('10개 중 10개 선택')
})

test('a refused start leaves the card as it was', async () => {
  screen.answer({
    actions: { addRandomProducts: async () => refused('PRODUCT_REGISTER', '이미 진행 중입니다.') },
  })
  await screen.press('10개 등록')
  await screen.press('상품 등록')
  await screen.sees('이미 진행 중입니다.')
  await screen.misses('상품 등록 진행 중')
})

test('a run that has failed by then is not told as begun', async () => {
  const failed = {
    state: 'failed',
    error: '센터 로그인이 필요합니다.',
    startedAt: Date.now() + 60_000,
  } as const
  screen.answer({
    actions: {
      addRandomProducts: async () => {
        await screen.tell('productRegistration', 'onUpdated', registrationOf('store-1', failed))
        return done(undefined)
      },
    },
  })
  await screen.press('10개 등록')
  await screen.press('상품 등록')
  await screen.sees('등록하지 못했습니다: 센터 로그인이 필요합니다.')
  await screen.misses('등록을 시작했습니다')

  await screen.press('10개 삭제')
  await screen.press('상품 삭제')
  await screen.sees('삭제를 시작했습니다')
  await screen.tell('productDeletion', 'onUpdated', { ...deletion, state: 'failed', error: 'HTTP 500' })
  await screen.misses('삭제를 시작했습니다')
})

test('deletes only what was left chosen, and nothing by an Enter that was meant for another field', async () => {
  await screen.press('삭제 전 목록 검토')
  await screen.press('후보 10개 보기')
  await screen.sees('10개 중 10개 선택')
  await screen.page.keyboard.press('Enter')
  expect(screen.calls('actions.deleteReviewedProducts')).toEqual([])
  await screen.press('접이식 캠핑 의자 경량 릴렉스 체어 선택')
  await screen.sees('10개 중 9개 선택')
  await expect
    .poll(async () => {
      await screen.page.keyboard.press('Enter')
      return screen.calls('actions.deleteReviewedProducts')
    })
    .toEqual([['store-1', Array.from({ length: 9 }, (_, index) => String(9_000_001 + index))]])

  await screen.tell('productDeletion', 'onUpdated', deletion)
  await screen.sees('삭제 중… 1/3 묶음 · 삭제 100개')
  await screen.sees('상품 삭제 진행 중')
  // What is gone is told even when the run broke off.
  await screen.tell('productDeletion', 'onUpdated', { ...deletion, state: 'failed', error: 'HTTP 500' })
  await screen.sees('삭제 100개 · 실패 0개 · 확인 필요 0개 · 제외 0개')
  const uncertain = [{ id: '9000001', reason: '센터에서 확인하세요.' }]
  const result = { deleted: [], failed: [], uncertain, skipped: [] }
  await screen.tell('productDeletion', 'onUpdated', { ...deletion, state: 'done', result })
  await screen.sees('삭제 여부 확인 필요')
})

test('a search among the candidates does not hide how many will be deleted', async () => {
  screen.answer({ actions: { previewProductDeletion: async () => done(somePlan(30)) } })
  await screen.press('삭제 전 목록 검토')
  await screen.press('후보 10개 보기')
  await screen.type('상품명 찾기', '의자')
  await screen.sees('30개 중 30개 선택 · 지금 안 보이는 25개 포함')
})

test('saves what was changed for this store only, and asks before something begins by itself', async () => {
  await screen.press('구름살림')
  await screen.press('상품 등록 설정')
  await screen.type('제주/도서산간 추가비용', '4000')
  await screen.press('정기적으로 오래된 상품을 새 상품으로 교체')
  await screen.press('저장 (2개 변경)')
  await screen.sees('판매 이력 없는 오래된 상품 최대 50개를 삭제')
  await screen.press('켜고 저장')
  await screen.sees('저장됨')
  expect(screen.calls('stores.saveSettings')).toEqual([['store-2', { area2extraFee: 4000 }]])
  expect(screen.backend.settings.autoRotateStores).toEqual({
    'store-2': { enabled: true, intervalDays: 5, count: 50 },
  })
  expect(Object.keys(screen.backend.settings.autoFillStores ?? {})).toHaveLength(5)

  screen.agrees = false
  await screen.type('제주/도서산간 추가비용', '3000')
  await screen.press('별빛주방')
  expect(screen.questions).toHaveLength(1)
  await screen.holds(`document.querySelector('[role=tab][aria-selected=true]').innerText === '구름살림'`)
})

test('a store whose exchange is paused promises no date for it', async () => {
  await screen.press('상품 등록 설정')
  await screen.sees('다음 교체')
  const obstacle = '자동 등록을 일시 중지했습니다.'
  screen.answer({ productRotate: { get: () => ({ obstacle }) } })
  screen.backend.settings.autoFillPaused = { 'store-1': true }
  await screen.tell('app', 'onSettingsUpdated', screen.backend.settings)
  await screen.sees(`지금은 교체하지 않습니다: ${obstacle}`)
})

test('filling that was paused works again once it is switched off and on', async () => {
  screen.backend.settings.autoFillPaused = { 'store-1': true }
  await screen.tell('app', 'onSettingsUpdated', screen.backend.settings)
  await screen.sees('자동 채우기 일시 중지됨')
  await screen.press('상품 등록 설정')
  await screen.press('자동 채우기 사용')
  await screen.press('저장 (1개 변경)')
  await screen.sees('저장됨')
  await screen.press('자동 채우기 사용')
  await screen.press('저장 (1개 변경)')
  await screen.press('켜고 저장')
  await expect.poll(() => screen.backend.settings.autoFillPaused).toEqual({ 'store-1': false })
})

test('a price rate that was changed on another computer meanwhile stays', async () => {
  let priceRates: [number, number, number] = [1.6, 1.6, 1.6]
  const getSettings = (storeId: string) => ({
    storeId,
    title: '구름살림',
    marketplaceType: 'naver' as const,
    credentials: {},
    hasOwnerclanPassword: true,
    centerSetupSaved: true,
    serviceCenterPhone: '02-000-0000',
    priceRates,
  })
  screen.answer({ stores: { getSettings } })
  await screen.press('구름살림')
  await screen.press('상품 등록 설정')
  await screen.type('가격 비율 · 100,000원 ~', '5')
  priceRates = [2, 1.6, 1.6]
  await screen.press('저장 (1개 변경)')
  await screen.sees('저장됨')
  expect(screen.calls('stores.saveSettings')).toEqual([['store-2', { priceRates: [2, 1.6, 1.65] }]])
})

test('why settings were not saved stands beside the button that saves them', async () => {
  screen.answer({ stores: { saveSettings: refusing('NETWORK', '서버에 연결하지 못했습니다') } })
  await screen.press('상품 등록 설정')
  await screen.type('상세정보 하단 HTML', '안내')
  await screen.press('저장 (1개 변경)')
  const footer = `document.querySelector('.product-settings footer')`
  await screen.holds(`${footer}.innerText.includes('서버에 연결하지 못했습니다')`)
  expect(await screen.text()).not.toContain('저장 중…')
  await screen.type('상세정보 하단 HTML', '!')
  expect(await screen.text()).not.toContain('서버에 연결하지 못했습니다')
})

test.each(['before', 'during'])(
  'what was switched off on another computer %s a change is not switched on by it',
  async (when) => {
    await screen.press('상품 등록 설정')
    await screen.holds(`findControl('목표 개수까지') !== undefined`)
    const { backend } = screen
    const off = { enabled: false, mode: 'limit', count: 1000 } as const
    if (when === 'during') await screen.press('목표 개수까지')
    backend.settings.autoFillStores = { ...backend.settings.autoFillStores, 'store-1': off }
    await screen.tell('app', 'onSettingsUpdated', backend.settings)
    if (when === 'before') await screen.press('목표 개수까지')
    await screen.press('저장 (1개 변경)')
    await screen.sees('저장됨')
    expect(backend.settings.autoFillStores).toMatchObject({ 'store-1': { enabled: false, mode: 'count' } })
  },
)

test('a store that was added elsewhere meanwhile can be chosen', async () => {
  const { backend } = screen
  const added = { storeId: 'new', title: '새벽상점', marketplaceType: 'naver', managedBy: 'app' } as const
  backend.stores = [...backend.stores, added]
  await screen.tell('stores', 'onUpdated', backend.stores)
  await screen.press('새벽상점')
  await screen.holds(`document.querySelector('[role=tab][aria-selected=true]').innerText === '새벽상점'`)
})

test('a set-up step of another store leads there, but not past unsaved settings without a question', async () => {
  leaveOpen(screen.backend, 'store-2', { serviceCenterPhone: '' })
  await screen.page.evaluate(`dispatchEvent(new Event('kovela:setup-changed'))`)
  const step = `document.querySelector('[aria-label^="설정하기 — 구름살림"]')`
  await screen.press('상품 등록 설정')
  await screen.type('A/S 전화번호 *', '9')
  await screen.press('할 일 1건')
  await screen.holds(`${step} !== null`)
  screen.agrees = false
  await screen.page.evaluate(`${step}.click()`)
  await expect.poll(() => screen.questions).toHaveLength(1)
  const chosen = `document.querySelector('.store-tabs [aria-selected="true"]').innerText`
  expect(await screen.page.evaluate(chosen)).toBe('달토끼상점')
  screen.agrees = true
  await screen.press('할 일 1건')
  await screen.page.evaluate(`${step}.click()`)
  await screen.holds(`${chosen} === '구름살림'`)
})
