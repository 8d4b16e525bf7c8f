export type DraftField = readonly [draft: unknown, base: unknown]

export const countDraftChanges = (fields: readonly DraftField[]): number =>
  fields.filter(([draft, base]) => !Object.is(draft, base)).length

/** Keeps what the seller has edited; an untouched field takes the newly loaded value. */
export const keepEdited = <Value>(draft: Value, previousBase: Value, nextBase: Value): Value =>
  Object.is(draft, previousBase) ? nextBase : draft
