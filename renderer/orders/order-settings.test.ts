import { expect, test } from 'vitest'
import { someBackend } from '../testing/fake-backend'
import { refusing } from '../testing/screen'
import { stage } from '../testing/test-stage'

const boxOf = (label: string) => `document.querySelector('dialog[open] [aria-label="${label}"]')`

test('a setting holds for all stores, or for one', async () => {
  const backend = someBackend()
  backend.settings.autoInvoiceStores = { 'store-2': false }
  const screen = await stage.open({ backend })
  await screen.press('주문 설정')
  await screen.sees('일부 스토어만 켜짐')
  // The stores differ, so that all of them get it.
  await screen.press('자동 송장 등록')
  await screen.misses('일부 스토어만 켜짐')
  expect(Object.values(backend.settings.autoInvoiceStores)).toEqual(Array(8).fill(true))
  await screen.press('구름살림 자동 취소')
  await screen.sees('일부 스토어만 켜짐')
  expect(backend.settings.autoCancelStores).toEqual({ 'store-2': false })
})

test('an open drawer shows what is switched off on another computer', async () => {
  const screen = await stage.open()
  await screen.press('주문 설정')
  await screen.holds(`findControl('자동 취소')?.checked === true`)
  await screen.tell('app', 'onSettingsUpdated', { ...screen.backend.settings, autoCancelDefault: false })
  await screen.holds(`findControl('자동 취소').checked === false`)
})

test('a margin that is no whole percentage is refused, and the saved one comes back', async () => {
  const screen = await stage.open()
  await screen.press('주문 설정')
  const field = '마진율(%) 전체 스토어'
  await screen.holds(`${boxOf(field)}?.value === '10'`)
  await screen.page.evaluate(`(() => { const field = ${boxOf(field)}
    field.value = '101'
    field.dispatchEvent(new Event('change')) })()`)
  await screen.sees('마진율은 0~100 사이의 정수로 입력하세요.')
  await screen.holds(`${boxOf(field)}.value === '10'`)
  expect(screen.calls('app.setSettings')).toEqual([])
})

test('while one change is being saved, no other can be made, even if the drawer is drawn anew', async () => {
  const screen = await stage.open({ handlers: { app: { setSettings: () => new Promise(() => {}) } } })
  await screen.press('주문 설정')
  await screen.press('자동 취소')
  await screen.sees('저장 중…')
  await screen.tell('kakao', 'onUpdated', { available: false })
  await screen.sees('카카오톡 발송은 서버 준비 후 시작됩니다.')
  await screen.press('자동 송장 등록')
  expect(await screen.page.evaluate(`findControl('자동 송장 등록').checked`)).toBe(true)
})

test('settings that cannot be read are read again, and an answer that is late undoes no change', async () => {
  const screen = await stage.open({
    handlers: { stores: { list: refusing('NETWORK', '서버에 연결하지 못했습니다.') } },
  })
  await screen.press('주문 설정')
  await screen.sees('서버에 연결하지 못했습니다.')
  screen.answer({ stores: { list: () => screen.backend.stores } })
  await screen.press('다시 시도')
  await screen.sees('받을 휴대폰 번호')
  await screen.page.keyboard.press('Escape')

  let answer = () => {}
  const late = new Promise<void>((resolve) => (answer = resolve))
  screen.answer({ stores: { list: () => late.then(() => screen.backend.stores) } })
  await screen.press('주문 설정')
  const phone = '카카오톡 받을 휴대폰 번호'
  await screen.type(phone, '010-1234-5678')
  await screen.page.keyboard.press('Enter')
  await screen.sees('저장됨')
  const [before] = [screen.calls('kakao.status').length]
  answer()
  await expect.poll(() => screen.calls('kakao.status').length).toBeGreaterThan(before)
  await screen.holds(`${boxOf(phone)}.value === '010-1234-5678'`)
})
