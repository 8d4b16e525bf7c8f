import { expect, test } from 'vitest'
import { type StoreSetupInput, storeSetupSteps } from './store-setup'

const whole: StoreSetupInput = {
  marketplaceType: 'naver',
  login: 'logged-in',
  ownerclanUserName: ' hana ',
  hasOwnerclanPassword: true,
  ownerclanVerifiedUser: 'hana',
  centerSetupSaved: true,
  kakaoNotify: 'important',
  phoneNumber: ' 010-0000-1234 ',
  serviceCenterPhone: '02-000-1234',
}

const steps = (change: Partial<StoreSetupInput>) =>
  storeSetupSteps({ ...whole, ...change }).map(({ id, state, detail }) => `${id} ${state}: ${detail}`)

test('a store with everything is ready', () => {
  expect(steps({})).toEqual([
    'login done: 로그인됨',
    'ownerclan done: hana 접속 확인됨',
    'center done: 저장됨',
    'orders done: 카카오톡 알림 → 010-0000-1234',
    'register done: 필수 항목 입력됨',
  ])
  expect(storeSetupSteps(whole).map(({ label }) => label)).toEqual([
    '스마트스토어센터 로그인',
    '오너클랜 계정 연결',
    '스마트스토어 출고지·반품지',
    '주문 설정 (카카오톡 알림 휴대폰)',
    '상품 등록 설정',
  ])
})

test.each<[Partial<StoreSetupInput>, string[]]>([
  [{ login: 'logged-out' }, ['login todo: 스마트스토어센터에 로그인하세요.']],
  [{ login: 'wrong-account' }, ['login error: 다른 계정으로 로그인돼 있습니다.']],
  [{ login: 'error' }, ['login error: 연결이 잠시 끊겨']],
  [
    { ownerclanUserName: ' ' },
    [
      'ownerclan todo: 오너클랜 아이디·비밀번호를 입력하고',
      'orders locked: 오너클랜 계정을',
      'register locked: ',
    ],
  ],
  [
    { ownerclanError: '401 UNAUTHENTICATED' },
    ['ownerclan error: 접속 실패 — 401 UNAUTHENTICATED', 'orders locked: ', 'register locked: '],
  ],
  [{ ownerclanVerifiedUser: 'dori' }, ['ownerclan todo: 접속을 아직 확인하지 못했습니다.', 'orders locked']],
  [{ centerSetupSaved: false }, ['center todo: 센터에서 불러와 고른 뒤 저장하세요.']],
  [{ phoneNumber: '' }, ['orders todo: 자동 발주 실패·충전금 부족 같은 알림을']],
  [{ phoneNumber: '', kakaoNotify: 'off' }, ['orders done: 카카오톡 알림 꺼짐']],
  [{ serviceCenterPhone: ' ' }, ['register todo: A/S 전화번호를 입력하고 저장하세요.']],
])('with %j', (change, expected) => {
  const found = steps(change)
  for (const start of expected) expect(found).toContainEqual(expect.stringContaining(start))
})

test('only what a market has and what was asked is a step', () => {
  const ids = (change: Partial<StoreSetupInput>) =>
    storeSetupSteps({ ...whole, ...change }).map(({ id }) => id)
  expect(ids({ marketplaceType: 'other', login: undefined })).toEqual(['ownerclan', 'orders', 'register'])
})
