import type { TossOptionAxis, TossOptionTemplate } from './option-template'

let lastId = 100

const axis = (key: string, formatType: string, more: object = {}): TossOptionAxis => ({
  id: ++lastId,
  key,
  isOneOfRequiredGroup: false,
  optionValueTemplate: { isOption: false, formatType, unitValues: [], valueCandidates: [], ...more },
})

export const textAxis = (key: string, more?: object) => axis(key, 'TEXT', more)
export const choiceAxis = (key: string, ...valueCandidates: string[]) =>
  axis(key, 'DROPDOWN', { valueCandidates })
export const numberAxis = (key: string, ...unitValues: string[]) => axis(key, 'NUMBER', { unitValues })

/** The option fields of a category. */
export const optionTemplate = (
  salesOptions: TossOptionAxis[],
  ...groups: TossOptionAxis[][]
): TossOptionTemplate => ({
  salesOptions,
  selectOneSaleOptions: groups.map((options) => ({ options })),
})
