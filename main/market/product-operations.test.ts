import { expect, test } from 'vitest'
import {
  beginCenterProductOperation,
  centerProductOperation,
  isCenterRegistering,
  markCenterRegisterGap,
} from './product-operations'

test('one operation runs on the products of a store, and the others hear which', () => {
  const end = beginCenterProductOperation('one', 'stock')
  expect(() => beginCenterProductOperation('one', 'stock')).toThrow(
    '이 스토어의 상품 품절 처리가 이미 진행 중입니다.',
  )
  expect(() => beginCenterProductOperation('one', 'register')).toThrow(
    '상품 품절 처리가 진행 중이라 등록할 수 없습니다. 끝난 뒤 다시 시도하세요.',
  )
  beginCenterProductOperation('other', 'register')()
  end()
  const endNext = beginCenterProductOperation('one', 'stock')
  end()
  expect(centerProductOperation('one')).toBe('stock')
  endNext()
  expect(centerProductOperation('one')).toBeUndefined()
})

test('a registration that waits between two products still counts as one', () => {
  const end = beginCenterProductOperation('one', 'register')
  markCenterRegisterGap('one', true)
  end()
  const endStock = beginCenterProductOperation('one', 'stock')
  expect(isCenterRegistering('one')).toBe(true)
  endStock()
  markCenterRegisterGap('one', false)
  expect(isCenterRegistering('one')).toBe(false)
})
