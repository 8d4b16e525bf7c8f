/*
 * Looks up sample ids in the three category lists to show that listed ids are told from others:
 * for the certificate, for the price per unit and for sales all year. Ids are compared as strings,
 * so a numeric id would be found in none of the sets.
 */
import { expect, test } from 'vitest'
import { NAVER_CERT_REQUIRED_CATEGORY_IDS } from './naver-category-policy'
import { CONFIDENT_YEAR_ROUND_CATEGORIES } from './seasonal-category-model'
import { getUnitCapacityInfo } from './unit-capacity-categories'

test.each([
  ['notebooks', '50000151', true],
  ['board games for children', '50000221', true],
  ['detergents', '50002671', true],
  ['books with stickers', '50006098', true],
  ['small vacuum cleaners, a newer category', '50024679', true],
  ['phone cases', '50017920', false],
  ['cutting boards', '50000216', false],
])('%s (%s) need a certificate: %s', (_, id, isNeeded) => {
  expect(NAVER_CERT_REQUIRED_CATEGORY_IDS.has(id)).toBe(isNeeded)
})

test.each([
  ['masks', '50002057', 1, '개'],
  ['toothpaste', '50001937', 10, 'g'],
  ['ice cream', '50013240', 10, 'ml'],
  ['toilet paper', '50002483', 10, 'm'],
  ['dog food', '50006631', 100, 'g'],
  ['mouthwash', '50001933', 100, 'ml'],
])('%s (%s) show the price for %i %s', (_, id, displayCapacity, displayUnit) => {
  expect(getUnitCapacityInfo(id)).toEqual({ displayCapacity, displayUnit })
})

test('kitchen things sell all year, presents and heaters may not', () => {
  // The cutting board is on the year-round list. False for the fan and the fireworks only means
  // that the list does not settle the matter, not that they are seasonal.
  const [board, fan, fireworks] = ['50000216', '50002513', '50003771']
  expect([board, fan, fireworks].map((id) => CONFIDENT_YEAR_ROUND_CATEGORIES.has(id))).toEqual([
    true,
    false,
    false,
  ])
})
