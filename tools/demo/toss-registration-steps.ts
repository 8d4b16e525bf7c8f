/*
 * Saves a template for returns, creates one for delivery, and reads the templates again to see
 * that both are selected.
 */
import type { TossTemplatesView } from '../../shared/toss/templates'
import { tossStore } from '../../stand-ins/seed'
import { ask } from './ask'
import type { Step } from './steps'

const { storeId } = tossStore
const quoted = JSON.stringify(storeId)

/** An earlier step has logged the store in. */
export const tossRegistrationSteps: readonly Step[] = [
  {
    name: 'toss-template-saved',
    async run({ application }) {
      const read = () => ask<TossTemplatesView>(application, `stores.tossTemplates(${quoted})`)
      const { returns } = await read()
      // Without any template for returns the id is undefined, and JSON.stringify drops the key, so
      // an empty object is saved.
      const choice = JSON.stringify({ exchangeRefundTemplateId: returns[0]?.id })
      await ask(application, `stores.saveTossTemplates(${quoted}, ${choice})`)
      const made = JSON.stringify({ name: '코벨라 배송', deliveryCompanyId: 2 })
      await ask(application, `stores.createTossDeliveryTemplate(${quoted}, ${made})`)
      const { delivery, selection } = await read()
      // No delivery template is selected here: creating one is expected to leave a selection that
      // is in the list and has no problems.
      const chosen = delivery.find(({ id }) => id === selection.deliveryTemplateId)
      if (!chosen || chosen.problems.length > 0 || selection.exchangeRefundTemplateId !== returns[0]?.id) {
        throw new Error(JSON.stringify({ delivery, selection }))
      }
      return chosen.name
    },
  },
]
