import { marketplaces } from '../market/marketplace'
import { type CapabilityManifest, withoutEndpoints } from './capability'

const observed = withoutEndpoints('observe')

export const toss: CapabilityManifest = {
  market: 'toss',
  label: marketplaces.toss.name,
  capabilities: [
    observed('account', '계정 확인'),
    observed('orders', '주문 조회'),
    observed('claims', '취소·반품·교환 조회'),
    observed('order-status', '발주확인'),
    observed('shipping', '송장 등록'),
    observed('claim-actions', '취소·반품·교환 처리'),
    observed('products', '상품 조회'),
    observed('product-excel', '상품 엑셀 목록'),
    observed('product-write', '상품 등록·수정'),
    observed('product-images', '상품 이미지 업로드'),
    observed('product-delete', '상품 삭제'),
    observed('categories', '카테고리 조회'),
    observed('register-rules', '등록 규칙 조회'),
    observed('templates', '배송·반품 양식'),
    observed('inquiries', '고객 채팅 문의'),
    observed('sales', '매출 인사이트'),
    observed('price-management', '가격관리·위너가'),
  ],
  automations: {
    'order-collect': ['account', 'orders', 'claims'],
    'auto-order': ['account', 'orders', 'order-status'],
    'auto-invoice': ['account', 'orders', 'order-status', 'shipping'],
    'auto-cancel': ['account', 'orders', 'claims', 'claim-actions'],
    'product-register': [
      'account',
      'products',
      'product-write',
      'product-images',
      'categories',
      'register-rules',
      'templates',
    ],
    'product-delete': ['account', 'products', 'product-delete'],
    'product-rotate': [
      'account',
      'products',
      'product-write',
      'product-images',
      'product-delete',
      'categories',
      'register-rules',
      'templates',
    ],
    'product-stock': ['account', 'products', 'product-write'],
    inspection: ['account', 'products', 'product-write', 'product-delete'],
    inquiries: ['account', 'inquiries'],
  },
}
