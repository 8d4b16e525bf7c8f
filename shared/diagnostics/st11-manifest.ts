import { marketplaces } from '../market/marketplace'
import { type CapabilityManifest, withoutEndpoints } from './capability'

const observed = withoutEndpoints('observe')

export const st11: CapabilityManifest = {
  market: 'st11',
  label: marketplaces.st11.name,
  capabilities: [
    observed('account', '계정 확인'),
    observed('addresses', '출고지·반품지·발송예정일'),
    observed('products', '상품 조회'),
    observed('product-write', '상품 등록·수정'),
    observed('categories', '카테고리 조회'),
    observed('product-delete', '상품 판매중지(삭제)'),
    observed('orders', '주문 조회'),
    observed('claims', '취소·반품·교환 조회'),
    observed('order-status', '발주확인'),
    observed('shipping', '송장 등록'),
    observed('claim-actions', '취소·반품·교환 처리'),
  ],
  automations: {
    'order-collect': ['account', 'orders', 'claims'],
    'auto-order': ['account', 'orders', 'order-status'],
    'auto-invoice': ['account', 'orders', 'order-status', 'shipping'],
    'auto-cancel': ['account', 'orders', 'claims', 'claim-actions'],
    'product-register': ['account', 'addresses', 'categories', 'product-write', 'products'],
    'product-stock': ['account', 'products', 'product-write'],
    'product-delete': ['account', 'products', 'product-delete'],
    'product-rotate': ['account', 'addresses', 'categories', 'product-delete', 'product-write', 'products'],
  },
}
