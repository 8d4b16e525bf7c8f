import { Refusal, json } from '../server'

export interface Query<Variables = Record<string, unknown>> {
  operationName: string
  query: string
  variables: Variables
}

/** A GraphQL error, with status 200 as usual. */
export const refusedQuery = (message: string) => new Refusal(json({ errors: [{ message }], data: null }))

/** The fields that a query selects on a type. As at the center, one unknown field fails the whole query. */
export function askedFields(
  { query, operationName }: Omit<Query, 'variables'>,
  type: string,
  known: ReadonlySet<string>,
) {
  if (!new RegExp(String.raw`\b(query|mutation)\s+${operationName}\b`).test(query)) {
    throw refusedQuery(`Unknown operation named "${operationName}".`)
  }
  const fields = new RegExp(String.raw`\bon\s+${type}\s*{([^{}]*)}`).exec(query)?.[1]?.match(/\w+/g)
  if (!fields) throw refusedQuery(`Field of type "${type}" must have a selection of subfields.`)
  const unknown = fields.find((field) => !known.has(field) && field !== '__typename')
  if (unknown !== undefined) throw refusedQuery(`Cannot query field "${unknown}" on type "${type}".`)
  return fields
}

/** The selected fields of a row, null for those without a value. */
export const selected = (row: Record<string, unknown>, fields: readonly string[]) =>
  Object.fromEntries(fields.map((field) => [field, row[field] ?? null]))
