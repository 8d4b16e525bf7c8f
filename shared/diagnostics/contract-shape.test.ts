import { expect, test } from 'vitest'
import { assertContract, ContractChangedError, fingerprint, mismatches } from './contract-shape'

test.each([
  [{ b: 1, a: [{ x: 'secret' }, { y: 1 }], c: null }, '{a:[{x:string}],b:number,c:null}'],
  [{ a: { b: { c: { d: { e: 1 } } } } }, '{a:{b:{c:{d:object}}}}'],
  [[[[[[]]]]], '[[[[array]]]]'],
  [
    { 2024: 1, k123456789: 1, ['a'.repeat(81)]: 1, item_no: 1, 김민아: 1 },
    /^\{(_key:number,){2}item_no:number,(_key:number,?){2}\}$/,
  ],
  [{ ['__proto__']: 1, empty: [] }, '{__proto__:number,empty:[]}'],
])('a fingerprint shows the structure and no value: %j', (value, shape) => {
  expect(fingerprint(value)).toEqual(typeof shape === 'string' ? shape : expect.stringMatching(shape))
})

test('a fingerprint stays small whatever the answer', () => {
  const wide = Object.fromEntries(Array.from({ length: 150 }, (_, at) => [`k${1000 + at}`, at]))
  expect(fingerprint(wide)).toContain('k1099')
  expect(fingerprint(wide)).not.toContain('k1100')
  expect(fingerprint({ a: wide, b: wide, c: wide })).toHaveLength(2000)
})

test.each<[unknown, string, string, boolean]>([
  [{ data: { list: [] } }, 'data.list[].id', 'string|number', true],
  [{ data: { list: [{ id: 1 }, { id: 'a' }] } }, 'data.list[].id', 'string|number', true],
  [{ data: { list: [{ id: 1 }, { id: null }] } }, 'data.list[].id', 'string|number', false],
  [{ data: 0 }, 'data.list', 'array', false],
  [{}, 'x?', 'string', true],
  [{ x: null }, 'x?', 'string', true],
  [{ x: 5 }, 'x?', 'string', false],
  [{ options: [{}] }, 'options?[].quantity?', 'number', true],
  [{ options: [{ quantity: '1' }] }, 'options?[].quantity?', 'number', false],
  [{}, 'toString', 'function', false],
  [{ x: null }, 'x', 'string|null', true],
  [{}, 'x', 'string|null', false],
  [[], '', 'object', false],
  [['a'], '', 'string|array', true],
  [{}, '', 'string|array', false],
  [{}, '', 'array', false],
  ['2026-01-01', '', 'string', true],
])('%j at "%s" as %s: %s', (value, path, type, fits) => {
  expect(mismatches(value, { [path]: type })).toEqual(fits ? [] : [`${path}:${type}`])
})

test('an answer that has changed ends the work with an error that tells how', () => {
  expect(() => assertContract([{ id: 1 }], 'account', { '[].id': 'number' })).not.toThrow()
  const expected = Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`field${at}`, 'string']))
  const check = () => assertContract({ id: 1 }, 'account', expected, 200)
  expect(check).toThrow(ContractChangedError)
  expect(check).toThrow(
    expect.objectContaining({
      code: 'CONTRACT_CHANGED',
      operation: 'account',
      shape: '{id:number}',
      expected: expect.stringMatching(/^field0:string, field1:string.{272}$/),
      status: 200,
      message: '센터 응답 구조가 바뀌었습니다. 앱 상태에서 확인하세요.',
    }),
  )
})
