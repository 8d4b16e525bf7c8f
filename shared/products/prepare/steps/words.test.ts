/*
 * Checks the steps that draw words from a title, each with a scripted model whose answers are
 * often incomplete or wrong. The tables pin how an answer is reconciled with the title, and the
 * later tests how keywords and modifiers avoid words found before.
 */
import { expect, test } from 'vitest'
import { model } from '../testing'
import { extractCore } from './extract-core'
import { extractKeywords } from './extract-keywords'
import { extractModifiers } from './extract-modifiers'
import { extractSpecs } from './extract-specs'

const product = (title: string) => ({
  productId: 'W000001',
  title,
  category: { fullName: '가구>선반' },
  tags: ['정리'],
})

// Undefined stands for a model without answers. An answered size must stand in the title as a
// whole: 50cm is only a piece of 150cm, and KX-210 of KX-2100, so both are dropped. Sizes the
// model leaves out are still expected, as is 50매 when the call fails.
test.each([
  ['꽃병 세트', undefined, []],
  ['원목 5단 책장 3칸', undefined, ['5단', '3칸']],
  ['액자 30x40', ['30x40', '40x30'], ['30x40']],
  ['무선 청소기 KX-210B 2000W', ['KX-210B', '2000W', '2000 W'], ['2000W', 'KX-210B']],
  ['모델 KX 210B', ['KX210B'], ['KX210B']],
  ['러그 150cmX60cm KX-2100', ['60cm', '50cm', 'KX-210'], ['150cmX60cm', '60cm']],
  ['마스크 KF94 50매', new Error('down'), ['50매']],
  ['마스크 KF94 50매', '50매', ['50매']],
])('specs of %s when the model answers %j', async (title, answered, specs) => {
  const { ask } =
    answered === undefined ? model() : model(answered instanceof Error ? answered : { specs: answered })
  expect(await extractSpecs(ask, title)).toEqual({ specs })
})

// Here the answer is not held against the title: 3종 stays although the title says 5켤레. Failures
// reach the caller instead of being absorbed.
test('a caller with a prompt of its own gets what the model says', async () => {
  const { ask } = model({ specs: ['3종', 7] }, new Error('down'))
  expect(await extractSpecs(ask, '양말 5켤레', { excludeCapacity: true })).toEqual({ specs: ['3종', '7'] })
  await expect(extractSpecs(ask, '양말 5켤레', { systemPromptOverride: '…' })).rejects.toThrow('down')
})

// A word of use such as 태블릿용 returns to the front when the model drops it, and specs like 2켤레
// leave the core. The material 원목 is not put back, so 방향제 may stand alone there.
test.each([
  ['태블릿용 강화유리 필름', [], ['강화유리 필름'], ['태블릿용 강화유리 필름']],
  ['정품호환 청소기 필터', [], ['청소기 필터'], ['호환 청소기 필터']],
  ['청소기 호환용 필터', [], ['호환용 필터'], ['호환용 필터']],
  ['꽃무늬 실내화 2켤레', ['2켤레'], ['꽃무늬 실내화 2켤레'], ['꽃무늬 실내화']],
  ['캠핑 의자 2인용', ['2인용'], ['캠핑 의자 2인용'], ['2인용 캠핑 의자']],
  ['차량용 방향제', [], undefined, ['차량용']],
  ['차량용 방향제', [], ['방향제', '차량 방향제'], ['차량용 방향제']],
  ['원목 방향제', [], ['방향제', '원목 방향제'], ['방향제', '원목 방향제']],
  ['[여행용] 파우치', [], ['파우치'], ['여행용 파우치']],
])('core of %s with specs %j when the model answers %j', async (title, specs, answered, core) => {
  expect(await extractCore(model({ core: answered }).ask, product(title), { specs })).toEqual({ core })
})

// 수납 선반 repeats words of the core and goes, while 원목 책장 stays because 책장 is new. Among the
// modifiers the variants of 스탠드 go, but 등받이 stays although it begins with the core's 등.
test('later steps say something new', async () => {
  const { ask, requests } = model(
    { keywords: ['수납 선반', '원목 책장', '거실 수납장'] },
    { modifiers: ['스탠드형', '깔끔한', '스탠드', '미니', '스탠드 조명등', ' 스탠드', '등받이'] },
  )
  const found = { specs: ['3칸'], core: ['원목 수납 선반'] }
  expect(await extractKeywords(ask, product('선반'), found)).toEqual({
    keywords: ['원목 책장', '거실 수납장'],
  })
  const words = { specs: [], core: ['스탠드 조명 등'], keywords: ['거실 인테리어'] }
  expect(await extractModifiers(ask, product('조명'), words)).toEqual({
    modifiers: ['깔끔한', '미니', '등받이'],
  })
  expect(requests[0]?.userContent).toBe(
    '- 상품ID: W000001\n- 상품정보: {"title":"선반","category":"가구>선반","tags":["정리"],"specs":["3칸"],"core":["원목 수납 선반"]}',
  )
})

// A text in place of the list is tolerated, but a null answer must surface as a TypeError.
test('an answer without the list is an empty one, and no answer is a failure', async () => {
  const words = { specs: [], core: [], keywords: [] }
  expect(await extractKeywords(model({ keywords: '선반' }).ask, product('선반'), words)).toEqual({
    keywords: [],
  })
  await expect(extractModifiers(model(null).ask, product('선반'), words)).rejects.toThrow(TypeError)
})
