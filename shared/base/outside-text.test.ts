import { expect, test } from 'vitest'
import { outside } from './outside-text'

test.each([
  ['색상: 흰색 / 12cm', '색상: 흰색 / 12cm'],
  ['이름 각인\u200F', '\u2068이름 각인\u200F\u2069'],
  ['שלום', '\u2068שלום\u2069'],
  // Would end the part that keeps it from the number behind it.
  ['각인\u2069\u202E', '\u2068각인\u2069'],
])('%j turns nothing beside it', (text, shown) => {
  expect(outside(text)).toBe(shown)
})
