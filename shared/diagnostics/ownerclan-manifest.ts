import { type CapabilityManifest, withoutEndpoints } from './capability'

const enforced = withoutEndpoints('enforce')

export const ownerclan: CapabilityManifest = {
  market: 'ownerclan',
  label: '오너클랜',
  capabilities: [
    enforced('login', '오너클랜 로그인'),
    enforced('api', '오너클랜 연결'),
    enforced('orders', '오너클랜 주문 조회'),
    enforced('item', '오너클랜 상품 조회'),
    enforced('items-by-keys', '오너클랜 상품 목록 조회'),
  ],
  automations: {
    'auto-order': ['api', 'orders', 'item'],
    'product-register': ['api', 'items-by-keys'],
  },
}
