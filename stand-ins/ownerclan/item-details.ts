import type { NewGoods } from '../new-goods'

/** What registering an item as a product needs. */
export interface ItemDetails {
  production: string
  origin: string
  images: string[]
  content: string
  searchKeywords: string[]
  category: { key: string; name: string }
  boxQuantity: number | null
  openmarketSellable: boolean
  adultOnly: boolean
  taxFree: boolean
  metadata: Record<string, unknown>
}

export function detailsOf(
  key: string,
  { name, category, keywords }: Pick<NewGoods, 'name' | 'category' | 'keywords'>,
): ItemDetails {
  return {
    production: '한빛',
    origin: '해외|아시아|중국',
    images: [1, 2].map((index) => `https://image.ownerclan.example/${key}-${index}.jpg`),
    content: `<p>${name}</p><img src="https://image.ownerclan.example/${key}-detail.jpg">`,
    searchKeywords: [...keywords],
    category: { key: '1', name: category.path.split('>').at(-1) ?? '' },
    boxQuantity: 50,
    openmarketSellable: true,
    adultOnly: false,
    taxFree: false,
    metadata: {
      smartstoreCategoryCode: category.id,
      smartstoreCategoryFullName: category.path,
      certificateInformation: [],
    },
  }
}
