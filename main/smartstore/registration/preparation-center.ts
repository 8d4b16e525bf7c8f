import type { WithPreparationCenter } from '../../market/products/preparation'
import type { WithRegisterCenter } from '../products/register-center'

/** Lends the center to products that are prepared for other marketplaces. */
export const preparationCenters =
  (withCenter: WithRegisterCenter): WithPreparationCenter =>
  (storeId, work) =>
    withCenter(storeId, async ({ run }) => {
      const accountNo = await run((port) => port.accountNo())
      return work({
        categoryRestrictions: (categoryId) => run((port) => port.restriction(accountNo, categoryId)),
        categoryAttributes: (categoryId) => run((port) => port.attributes(categoryId)),
        recommendTags: (query) => run((port) => port.recommendTags(query)),
      })
    })
