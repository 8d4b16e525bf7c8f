import { DEFAULT_APP_SETTINGS } from '../../shared/account/app-settings'
import type { PreparedProduct } from '../../shared/products/prepared-product'
import { preparedProduct } from '../../shared/products/testing'
import type { StoreSettingsView } from '../../shared/stores/store-record'
import { categoryRules } from '../../shared/toss/registration/category'
import { leafOf } from '../../shared/toss/registration/category-tables'
import { tossStore } from '../../stand-ins/seed'
import { categories } from '../../stand-ins/toss/products/categories'
import { policies } from '../../stand-ins/toss/registration/templates'
import type { RegistrationOptions } from '../../main/toss/registration/make-registration'

export const someTossStore: StoreSettingsView = {
  storeId: tossStore.storeId,
  title: tossStore.title,
  marketplaceType: 'toss',
  hasOwnerclanPassword: true,
  serviceCenterPhone: '02-000-0000',
  credentials: {},
}

const PICTURES = 'https://image.ownerclan.example'

/** `count` products of the pool with the codes W000001 and so on. */
export const tossPoolOf = (count: number, more: Partial<PreparedProduct> = {}): PreparedProduct[] =>
  Array.from({ length: count }, (_, index) => {
    // Index 0 gives W000001 and index 11 gives W000012.
    const productId = `W${String(index + 1).padStart(6, '0')}`
    const images = [`${PICTURES}/${productId}.jpg`]
    // The overrides come last and are the same for all products, so a productId among them would
    // give the whole pool one code.
    return preparedProduct({ productId, images, description: `<img src="${images[0]}">`, ...more })
  })

/** The backend as far as a registration asks it. Tests set what it has and what its language model says. */
class FakePool {
  products: PreparedProduct[] = []
  /** Gets the question. */
  answer: (question: string) => unknown = () => ({ categoryId: 'NONE' })

  /**
   * Codes that the pool lacks are left out without an error, and the items come in the pool's
   * order, not in that of the ids.
   */
  readonly productsByIds = async (ids: readonly string[]) => ({
    items: this.products.filter(({ productId }) => ids.includes(productId)),
  })
  readonly forbiddenWords = async () => ({ words: [] })
  readonly getStoreSettings = async () => someTossStore
  /**
   * Passes on only the user's part of the question. The result is not awaited, so answer has to
   * return the value itself, not a promise.
   */
  readonly llmChat = async ({ userContent }: { userContent: string }) => ({
    result: this.answer(userContent),
  })
}

/** What a registration needs besides the center, with the stand-ins' categories. Nothing pauses. */
export const testRegistration = () =>
  ({
    api: new FakePool(),
    getSettings: () => DEFAULT_APP_SETTINGS,
    pendingProductPreparation: () => [],
    readLatestOrders: async () => true,
    templates: {
      requireChoice() {},
      forProducts: async () => ({
        delivery: {
          preparationDays: 2,
          deliveryCompanyId: 1,
          deliveryBlockedRegionPolicyId: policies[1]?.policyId ?? 0,
        },
        returnPolicy: { exchangeRefundLocationId: 4001, applicationTermDescription: '7일' },
      }),
    },
    rules: categoryRules({
      leaves: categories.map(({ id, names }) => leafOf(id, names.join(' > '))),
      naver: new Map(),
      eleven: new Map(),
      elevenOverrides: new Map(),
    }),
    quick: true,
  }) satisfies Partial<RegistrationOptions>
