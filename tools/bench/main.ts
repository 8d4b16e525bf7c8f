import { actionFigures } from './action-figures'
import { assistantFigures } from './assistant-figures'
import { attentionFigures } from './attention-figures'
import { autoOrderFigures } from './auto-order-figures'
import { boardFigures } from './board-figures'
import { bulkFigures } from './bulk-figures'
import { candidateFigures } from './candidate-figures'
import { centerFigures } from './center-figures'
import { collectionFigures } from './collection-figures'
import { diagnosticsFigures } from './diagnostics-figures'
import type { FigureGroup } from './figure'
import { platformFigures } from './platform-figures'
import { loginFigures } from './login-figures'
import { marketFigures } from './market-figures'
import { inquiryFigures } from './inquiry-figures'
import { paceFigures } from './pace-figures'
import { pageFigures } from './page-figures'
import { productFigures } from './product-figures'
import { purchaseFigures } from './purchase-figures'
import { registrationFigures } from './registration-figures'
import { settingsFigures } from './settings-figures'
import { st11Figures } from './st11-figures'
import { supplierFigures } from './supplier-figures'
import { tossFigures } from './toss-figures'

/*
 * `npm run bench` prints a line of JSON for each figure. It never fails: a busy machine is not a fault.
 * `npm run bench -- bridge` measures only the groups with that word in their name.
 */

const groups: FigureGroup = {
  ...platformFigures,
  ...marketFigures,
  ...paceFigures,
  ...diagnosticsFigures,
  ...settingsFigures,
  ...centerFigures,
  ...loginFigures,
  ...collectionFigures,
  ...pageFigures,
  ...boardFigures,
  ...bulkFigures,
  ...candidateFigures,
  ...inquiryFigures,
  ...attentionFigures,
  ...supplierFigures,
  ...purchaseFigures,
  ...actionFigures,
  ...autoOrderFigures,
  ...registrationFigures,
  ...productFigures,
  ...assistantFigures,
  ...st11Figures,
  ...tossFigures,
}

const wanted = process.argv[2] ?? ''
for (const [name, measure] of Object.entries(groups)) {
  if (!name.includes(wanted)) continue
  // One after another, so that they do not slow each other down. One that fails must not cost the others.
  // oxlint-disable-next-line no-await-in-loop
  const figures = await measure().catch((error: unknown) => {
    console.error(`${name} could not be measured:`, error)
    return []
  })
  for (const figure of figures) {
    console.log(JSON.stringify({ ...figure, value: Number(figure.value.toPrecision(4)) }))
  }
}
// A group that has failed may have left its browser open.
process.exit()
