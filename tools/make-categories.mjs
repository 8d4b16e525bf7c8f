// Makes shared/products/prepare/data/ from the list of SmartStore's categories and the rules in tools/categories/. Each line
// of a rule names a path with all that lies below it, or single categories after a colon. "- " takes them away again, and
// " = " tells more about them. Categories that the list lacks stand there with their number.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const read = (file) => readFileSync(join(root, file), 'utf8')
const categories = read('assets/smartstore-categories.tsv')
  .trim()
  .split('\n')
  .map((line) => line.split('\t'))

/** Returns what the rules tell, by category. Throws when a line fits nothing. */
function chosen(rules) {
  const found = new Map()
  for (const line of read(`tools/categories/${rules}.txt`).split('\n')) {
    if (line === '' || line.startsWith('#')) continue
    const [, minus, place, more = ''] = /^(- )?(.+?)(?: = (.+))?$/.exec(line)
    const [path, names] = place.split(': ')
    const wanted = names?.split(', ').map((name) => `${path}>${name}`)
    const fits = wanted ? (own) => wanted.includes(own) : (own) => own === path || own.startsWith(`${path}>`)
    const ids = /^\d{8}$/.test(path) ? [path] : categories.flatMap(([id, own]) => (fits(own) ? id : []))
    if (ids.length < (wanted?.length ?? 1)) throw new Error(`${rules}: nothing fits "${line}"`)
    for (const id of ids) {
      if (minus) found.delete(id)
      else found.set(id, more)
    }
  }
  return [...found].toSorted(([a], [b]) => (a < b ? -1 : 1))
}

const HEAD = '// Made by tools/make-categories.mjs\n\n'
const write = (name, text) => writeFileSync(join(root, 'shared/products/prepare/data', name), HEAD + text)

/** Some ids to each line. */
const linesOf = (entries) =>
  entries
    .map(([id], index) => `${id}${index % 12 === 11 || index === entries.length - 1 ? '\n' : ' '}`)
    .join('')

write(
  'cert-required.ts',
  `/** SmartStore categories whose products need a safety certificate. */
export const CERT_REQUIRED_CATEGORY_IDS = \`
${linesOf(chosen('certified'))}\`
`,
)
write(
  'year-round.ts',
  `/** SmartStore categories whose products sell all year. For others the language model is asked. */
export const YEAR_ROUND_CATEGORY_IDS = \`
${linesOf(chosen('year-round'))}\`
`,
)

const priced = chosen('unit-price')
const amounts = [...new Set(priced.map(([, amount]) => amount))]
const parts = amounts.map((amount) => `${amount}\n${linesOf(priced.filter(([, own]) => own === amount))}`)
write(
  'unit-capacity.ts',
  `/** SmartStore categories in which a price per unit must be shown, below the amount that the price is for. */
export const UNIT_CAPACITY_ROWS = \`
${parts.join('')}\`
`,
)
