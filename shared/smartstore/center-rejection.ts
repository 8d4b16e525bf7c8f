import { isRecord, recordOf } from '../base/checks'
import { fingerprint } from '../diagnostics/contract-shape'
import type { CenterRejection } from './center-rejection-record'
import { recordsIn } from './center-values'

const MAX_ITEMS = 20

/** Collects the reasons that the center gives, and the structure of what it was sent. */
export function naverRejection(
  task: string,
  status: number,
  response: unknown,
  form: unknown,
): CenterRejection {
  const answer = recordOf(response)
  const inputs = recordsIn(answer.invalidInputs)
  const sent = recordOf(form).product
  const product = recordOf(sent)
  const options = recordOf(product.detailAttribute).optionInfo
  const categoryId = idOf(product.leafCategoryId) ?? idOf(recordOf(product.category).id)
  return {
    market: 'smartstore',
    task,
    status,
    fields: distinct(inputs.map(({ name }) => normalizeField(textOf(name)))),
    codes: distinct([...inputs.map(({ type }) => textOf(type)), textOf(answer.code)], 80),
    messages: distinct([...inputs.map(({ message }) => textOf(message)), textOf(answer.message)], 300),
    request: {
      method: 'PATCH',
      path: '/api/products',
      fields: Object.keys(product).toSorted().slice(0, 100),
    },
    product: {
      ...(categoryId !== undefined && { categoryId }),
      ...(typeof product.statusType === 'string' && { statusType: product.statusType }),
      ...(isRecord(options) && {
        optionUsable: options.optionUsable === true,
        optionCount: Array.isArray(options.optionCombinations) ? options.optionCombinations.length : 0,
      }),
      shape: isRecord(sent) ? fingerprint(sent, 3) : 'undefined',
    },
  }
}

/** Returns the same text for all refusals with the same cause, whatever the product. */
export function rejectionFingerprint({ market, task, fields, codes }: CenterRejection): string {
  const cause =
    fields.length > 0
      ? fields.toSorted().join(',')
      : codes.length > 0
        ? `code=${codes.toSorted().join(',')}`
        : 'none'
  return `${market}.${task}:rejected:${cause}`.slice(0, 200)
}

/** Removes list indexes and product numbers from the name of a field. */
export const normalizeField = (name: string): string =>
  name
    .replaceAll(/\[\d+\]/g, '[]')
    .replaceAll(/\.\d+(?=\.|$)/g, '[]')
    .replaceAll(/\s/g, '')
    .slice(0, 120)

function distinct(texts: readonly string[], length = 200): string[] {
  const cut = texts.map((text) => text.trim().slice(0, length)).filter((text) => text !== '')
  return [...new Set(cut)].slice(0, MAX_ITEMS)
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

const idOf = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : undefined
