import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { messageOf } from '../../main/base/errors'
import { MINUTE } from '../../shared/base/time'
import { actionFigures } from './orders/action-figures'
import { assistantFigures } from './assistant-figures'
import { attentionFigures } from './attention-figures'
import { autoOrderFigures } from './orders/auto-order-figures'
import { boardFigures } from './orders/board-figures'
import { busiestBoardFigures } from './orders/busiest-board'
import { bulkFigures } from './orders/bulk-figures'
import { candidateFigures } from './candidate-figures'
import { centerFigures } from './center-figures'
import { collectionFigures } from './orders/collection-figures'
import { diagnosticsFigures } from './diagnostics-figures'
import { type Figure, type FigureGroup, lineOf, missed } from './figure'
import { installedFigures } from './installed-figures'
import { platformFigures } from './platform-figures'
import { loginFigures } from './login-figures'
import { marketFigures } from './market-figures'
import { inquiryFigures } from './inquiry-figures'
import { paceFigures } from './pace-figures'
import { pageFigures } from './page-figures'
import { productFigures } from './product-figures'
import { purchaseFigures } from './orders/purchase-figures'
import { registrationFigures } from './registration-figures'
import { settingsFigures } from './settings-figures'
import { st11Figures } from './st11-figures'
import { supplierFigures } from './supplier-figures'
import { tossFigures } from './toss-figures'

/*
 * `npm run bench` prints each figure beside its goal. It never fails: a busy machine is not a fault.
 * `npm run bench -- bridge` measures only the groups with that word in their name.
 */

const groups: FigureGroup = {
  ...platformFigures,
  ...installedFigures,
  ...marketFigures,
  ...paceFigures,
  ...diagnosticsFigures,
  ...settingsFigures,
  ...centerFigures,
  ...loginFigures,
  ...collectionFigures,
  ...pageFigures,
  ...boardFigures,
  ...busiestBoardFigures,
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

const run = promisify(execFile)

/** For the process of one group. */
const ONLY = '--only'
const FIGURE = 'figure: '
const LIMIT_MS = 15 * MINUTE

/** Measures a group in a process of its own: whatever it does or leaves behind, the others are measured all the same. */
async function figuresOf(name: string): Promise<Figure[]> {
  const options = { timeout: LIMIT_MS, maxBuffer: Infinity }
  const { stdout } = await run(process.execPath, [import.meta.filename, ONLY, name], options)
  // The application may write there as well.
  const lines = stdout.split('\n').filter((line) => line.startsWith(FIGURE))
  const figures = lines.map((line): Figure => JSON.parse(line.slice(FIGURE.length)))
  // JSON has no other way to say that there is none.
  return figures.map((figure) => ({ ...figure, value: figure.value ?? Number.NaN }))
}

async function measureAll(wanted = '') {
  const all: Figure[] = []
  const failed: string[] = []
  for (const name of Object.keys(groups).filter((one) => one.includes(wanted))) {
    try {
      // One after another, so that they do not slow each other down.
      const figures = await figuresOf(name)
      for (const figure of figures) console.log(lineOf(figure))
      all.push(...figures)
    } catch (error) {
      failed.push(name)
      console.log(`${name} could not be measured: ${messageOf(error)}`)
    }
  }
  const late = missed(all)
  if (late.length > 0) console.log(`\nMissed their goals: ${late.join(', ')}`)
  if (failed.length > 0) console.log(`\nCould not be measured: ${failed.join(', ')}`)
}

const [first, name = ''] = process.argv.slice(2)
if (first === ONLY) {
  const figures = await groups[name]?.().catch((error: unknown) => {
    console.error(error instanceof Error ? error.stack : error)
    process.exit(1)
  })
  const lines = (figures ?? []).map((figure) => `${FIGURE}${JSON.stringify(figure)}\n`)
  // It may have left a browser open.
  process.stdout.write(lines.join(''), () => process.exit())
} else await measureAll(first)
