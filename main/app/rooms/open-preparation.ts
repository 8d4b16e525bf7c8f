import { readCategories } from '../../products/preparation/category-file'
import { Preparation } from '../../products/preparation/preparation'
import { TagSearch } from '../../products/preparation/tag-search'
import type { AppContext } from '../app-context'
import type { Account } from './open-account'
import type { Ownerclan } from './open-ownerclan'

/** Gets products ready that are to be registered by the supplier's codes. */
export function openPreparation(
  { clock, file, http }: AppContext,
  { api }: Account,
  { client, partner }: Ownerclan,
): Preparation {
  readCategories(file('smartstore-categories.txt'))
  return new Preparation({
    clock,
    folder: file('product-prepare'),
    api,
    supplier: client,
    partner,
    searchManuTags: new TagSearch({ api, http }).searchManuTags,
    async supplierAccount(storeId) {
      const { ownerclanUserName: userName, ownerclanPassword: password } = await api.getStore(storeId)
      return userName && password ? { userName, password } : undefined
    },
  })
}
