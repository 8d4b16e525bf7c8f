import { expect, test } from 'vitest'
import type { LoginAlertCard } from '../../shared/market/login-alerts'
import { refusing } from '../testing/screen'
import { stage } from '../testing/test-stage'

const account = (storeId: string, title: string): LoginAlertCard => ({
  kind: 'logged-out',
  key: storeId,
  market: 'toss',
  storeId,
  storeIds: [storeId],
  stores: [title],
})

const rows = `[...document.querySelectorAll('.login-alert')].map((row) => row.title)`

test('a button keeps the focus while other accounts come and go', async () => {
  const screen = await stage.open()
  await screen.sees('절전 방지')
  expect(await screen.page.evaluate(`document.querySelector('.login-alerts').hidden`)).toBe(true)
  const mine = account('store-5', '은하잡화')
  await screen.tell('loginAlerts', 'onUpdated', { cards: [account('store-1', '달토끼상점'), mine] })
  await screen.page.focus('.login-alert:last-child button')
  await screen.tell('loginAlerts', 'onUpdated', {
    cards: [mine, account('store-6', '토끼굴문구')],
    progress: { current: 1, total: 2 },
  })
  await screen.sees('로그인 진행 중 1/2')
  // Although its orders were read an hour ago.
  await screen.holds(`document.querySelector('.nav-store[title^="은하잡화"]').title.endsWith('로그인 필요')`)
  expect(await screen.focused()).toBe('button 로그인 필요 · 토스 · 은하잡화 로그인')
  screen.answer({ smartstore: { login: refusing('LOGIN_FAILED', '로그인 창을 열지 못했습니다.') } })
  await screen.page.keyboard.press('Enter')
  await screen.sees('로그인 창을 열지 못했습니다.')
  expect(screen.calls('smartstore.login')).toEqual([['store-5', '은하잡화']])
  // The alert is gone then, which must not look like a success.
  const message = '이 로그인 계정에 해당 상점이 없습니다.'
  screen.answer({ smartstore: { login: async () => ({ state: 'wrong-account', message }) } })
  await screen.page.keyboard.press('Enter')
  await screen.sees(message)
  await screen.press('로그인 진행 중 1/2 멈추기')
  await expect.poll(() => screen.calls('login.stop')).toHaveLength(1)
})

test('an alert that comes under a press leaves the click where it was', async () => {
  const screen = await stage.open()
  await screen.sees('절전 방지')
  const { page } = screen
  const below = await page.$('.order-row .info button')
  const box = await below?.boundingBox()
  if (!box) throw new Error('The row has no button.')
  await page.mouse.move(box.x + 5, box.y + 5)
  await page.mouse.down()
  await screen.tell('loginAlerts', 'onUpdated', { cards: [account('store-1', '달토끼상점')] })
  await page.mouse.up()
  await screen.holds(`document.querySelector('dialog[open] h2')?.innerText === '주문정보'`)
  await screen.sees('로그인 필요')
})

test('each kind of trouble says what it stops', async () => {
  const until = new Date(2026, 2, 11, 9, 5).getTime()
  const screen = await stage.open()
  await screen.sees('절전 방지')
  await screen.tell('loginAlerts', 'onUpdated', {
    cards: [
      {
        kind: 'two-factor',
        key: '1',
        market: 'naver',
        storeId: 'store-1',
        storeIds: ['store-1'],
        stores: ['달토끼상점', 'b', 'c'],
      },
      { kind: 'blocked', key: '2', market: 'st11', stores: ['고래공구'], code: '429', until },
      { kind: 'blocked', key: '3', market: 'toss', stores: ['은하잡화', 'b'], code: '1020', until },
      { kind: 'ownerclan-balance', key: '4', storeId: 'store-4', stores: ['솔방울캠핑'] },
      { kind: 'ownerclan', key: '5', storeId: 'store-2', stores: ['구름살림'] },
      { kind: 'ownerclan-missing', key: '6', storeId: 'store-3', stores: ['별빛주방'] },
    ],
  })
  await screen.sees('본인인증 필요')
  expect(await screen.page.evaluate(rows)).toEqual([
    '본인인증 필요 · 네이버 · 달토끼상점 외 2곳 — 인증을 마치면 주문 수집이 이어집니다',
    '잠시 차단 · 11번가 · 고래공구 — 09:05 이후 자동으로 다시 확인',
    '접속 차단 · 토스 · 은하잡화 외 1곳 — 09:05 이후 자동으로 다시 확인',
    '오너클랜 충전금 부족 · 솔방울캠핑 — 자동 발주를 멈췄습니다. 오너클랜에서 충전하면 다음 주문 수집 때 이어집니다',
    '오너클랜 계정 확인 필요 · 구름살림 — 아이디·비밀번호를 확인하세요',
    '오너클랜 계정을 연결하세요 · 별빛주방 — 연결해야 자동 발주가 시작됩니다',
  ])
  await screen.press('오너클랜 계정 확인 필요 · 구름살림 스토어 설정')
  await screen.holds(`document.querySelector('.store-title h2')?.innerText === '구름살림'`)
})
