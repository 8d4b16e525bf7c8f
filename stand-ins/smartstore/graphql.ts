import { Refusal, json } from '../server'

export interface Query<Variables = Record<string, unknown>> {
  operationName: string
  query: string
  variables: Variables
}

/** A GraphQL answer that holds no data. */
export const refusedQuery = (message: string) => new Refusal(json({ errors: [{ message }], data: null }))

/** The fields that a document asks of a type; the center refuses the whole query for one that it does not know. */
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

/** Only what was asked for, null where there is nothing. */
export const selected = (row: Record<string, unknown>, fields: readonly string[]) =>
  Object.fromEntries(fields.map((field) => [field, row[field] ?? null]))
