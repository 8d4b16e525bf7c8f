import type { Capability, CapabilityManifest } from './capability'
import type { Expectation } from './contract-shape'

const CLIENT = ['main/ownerclan/client.ts', 'main/ownerclan/exchange.ts', 'main/ownerclan/tokens.ts']

function capability(
  name: string,
  label: string,
  options: { path?: string; operation?: string; expect?: Expectation; code?: string[] } = {},
): Capability {
  const { path = '/v1/graphql', operation, expect, code = [] } = options
  return {
    name,
    label,
    mode: 'enforce',
    // The main process asks the supplier itself, so it also checks what comes back.
    endpoints: [
      { method: 'POST', host: 'ownerclan', path, graphqlOperation: operation, expect, mainChecked: true },
    ],
    code: [...CLIENT, ...code],
  }
}

export const ownerclan: CapabilityManifest = {
  market: 'ownerclan',
  label: '오너클랜',
  capabilities: [
    capability('login', '오너클랜 로그인', { path: '/auth' }),
    capability('api', '오너클랜 연결'),
    capability('orders', '오너클랜 주문 조회', {
      operation: 'allOrders',
      expect: { 'data.allOrders.edges': 'array', 'data.allOrders.edges[].node': 'object' },
      code: ['main/ownerclan/purchases/order-list.ts'],
    }),
    capability('item', '오너클랜 상품 조회', {
      operation: 'item',
      expect: {
        'data.item': 'object',
        'data.item.options?': 'array',
        'data.item.options?[].quantity?': 'number',
        'data.item.options?[].optionAttributes?': 'array',
        'data.item.options?[].optionAttributes?[].name': 'string',
        'data.item.options?[].optionAttributes?[].value': 'string',
      },
    }),
    capability('items-by-keys', '오너클랜 상품 목록 조회', {
      operation: 'itemsByKeys',
      expect: { 'data.itemsByKeys': 'array' },
      code: ['shared/ownerclan/items-query.ts', 'shared/products/ownerclan-product.ts'],
    }),
  ],
  automations: {
    'auto-order': ['api', 'orders', 'item'],
    'product-register': ['api', 'items-by-keys'],
  },
}
