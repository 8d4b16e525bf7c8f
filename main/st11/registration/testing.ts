import { preparedProduct, productOptions } from '../../../shared/products/testing'
import type { StoreSettingsView } from '../../../shared/stores/store-record'

/** The settings of a store in which products can be registered. */
export const settingsOf = ({
  storeId,
  title,
}: Pick<StoreSettingsView, 'storeId' | 'title'>): StoreSettingsView => ({
  storeId,
  title,
  marketplaceType: 'st11',
  hasOwnerclanPassword: true,
  serviceCenterPhone: '02-000-0000',
  credentials: {},
})

/** `count` products of the pool with the codes W000000 and so on. Each has two options and one that is sold out. */
export const poolOf = (count: number, more: Parameters<typeof preparedProduct>[0] = {}) =>
  Array.from({ length: count }, (_, index) =>
    preparedProduct({
      productId: `W${String(index).padStart(6, '0')}`,
      options: productOptions(['색상'], { 빨강: [13_000, 5], 파랑: [14_000, 3], 검정: [13_000, 0] }),
      ...more,
    }),
  )
