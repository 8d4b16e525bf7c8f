import type { PreparedProduct, ProductOption } from './prepared-product'

/** A product of the pool, ready to be registered. */
export const preparedProduct = (more: Partial<PreparedProduct> = {}): PreparedProduct => ({
  productId: 'W1A2B3C',
  title: '캠핑 스텐 컵 300ml 2개',
  price: 13_240,
  origin: '해외|아시아|중국',
  description: '<p>캠핑 컵</p>',
  manufacturer: '한빛',
  certificateInformation: [],
  tags: ['캠핑용품'],
  options: [],
  deliveryType: 'DELIVERY',
  deliveryFee: 3000,
  boxQuantity: 50,
  images: ['https://img.example/1.jpg'],
  naver: {
    category: { id: '50009001', name: '컵', fullName: '스포츠/레저>캠핑>취사용품>컵' },
    attributes: [],
    tags: [],
    manutags: [],
  },
  status: 'valid',
  createdAt: 1,
  updatedAt: 1,
  titleWords: { core: '캠핑 컵', keywords: ['스텐컵'], modifiers: ['가벼운'], specs: ['300ml'] },
  ...more,
})

/** Options by their values in each group, with their cost and stock: `{ '빨강 / S': [10_000, 5] }`. */
export const productOptions = (
  groups: readonly string[],
  options: Record<string, readonly [price: number, quantity: number]>,
): ProductOption[] =>
  Object.entries(options).map(([values, [price, quantity]], index) => ({
    key: `A${index + 1}`,
    price,
    quantity,
    optionAttributes: values.split(' / ').map((value, group) => ({ name: groups[group] ?? '', value })),
  }))
