import { expect, test } from 'vitest'
import { extractUnitCapacity } from './steps/extract-unit-capacity'
import { model } from './testing'
import { getUnitCapacityInfo, isUnitCapacityCategory } from './unit-capacity-categories'
import { extractUnitCapacityLocal } from './unit-capacity-local'

test.each([
  ['세제 3kg 2개', 'g', 6000],
  ['두유 190ml 24팩', 'ml', 4560],
  ['생수 2L 6병 2팩', 'ml', 12_000],
  ['생수 1,500ml 6병', 'ml', 9000],
  ['커피믹스 12g 100T', 'g', 1200],
  ['50gx24', 'g', 1200],
  ['250gX4팩', 'g', 1000],
  ['(500g)X6', 'g', 3000],
  ['비타민 60정', '개', 60],
  ['물티슈 80매 10팩', '매', 800],
  ['물티슈 100매입 10팩', '매', 1000],
  ['콘센트 전선 3입구 5m', 'm', 5],
  ['호일 30cm', 'm', 0],
])('the model is not asked how much is in %s', (title, unit, tcv) => {
  expect(extractUnitCapacityLocal(title, unit)).toEqual({ tcv, confident: true })
})

test.each([
  ['매트 20cmX30cm', 'm'],
  ['생수 1.8L 6개입', 'ml'],
  ['라면 120g 5입', 'g'],
  ['마스크 50매 5개', '개'],
  ['500ml+500ml', 'ml'],
  ['생수 330ml 500ml', 'ml'],
  ['오메가3 1000mg 60캡슐', 'g'],
  ['물티슈 10팩', 'g'],
  ['라면 120g 5봉지', 'g'],
  ['세제 3kg 3개세트', 'g'],
  ['커피 12g 100pcs', 'g'],
  ['간식 50g*24', 'g'],
  ['간식 500/1000g', 'g'],
  ['콜라 PET1.5L', 'ml'],
  ['쌀 20kg', '근'],
])('%s can be read in several ways', (title, unit) => {
  expect(extractUnitCapacityLocal(title, unit).confident).toBe(false)
})

test.each([
  [12_000, 12_000],
  ['4800', 4800],
  [2.6, 3],
  [240_000, 240_000],
  [240_001, undefined],
  [0.3, undefined],
  [-5, undefined],
  ['', undefined],
  [true, undefined],
  ['4,800', undefined],
])('the model answers %j', async (answered, total) => {
  const { ask, requests } = model({ totalCapacityValue: answered })
  const found = await extractUnitCapacity(ask, '생수 24개입', '생수', 'ml')
  expect(found?.totalCapacityValue).toBe(total)
  expect(requests[0]?.userContent).toBe('상품명: "생수 24개입"\n카테고리: 생수\n표시단위: ml')
})

test('no price per unit is better than a wrong one', async () => {
  expect(await extractUnitCapacity(model(new Error('down')).ask, '생수', '', 'ml')).toBeUndefined()
  expect(await extractUnitCapacity(model().ask, '호일 30cm', '', 'm')).toBeUndefined()
})

test('categories are known by their exact id', () => {
  expect(getUnitCapacityInfo('50002480')).toEqual({ displayCapacity: 10, displayUnit: '매' })
  expect(isUnitCapacityCategory(' 50002480')).toBe(false)
})
