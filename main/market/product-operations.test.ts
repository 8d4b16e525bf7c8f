import { expect, test } from 'vitest'
import { ProductOperations } from './product-operations'

const operations = new ProductOperations()

test('one operation runs on the products of a store, and the others hear which', () => {
  const end = operations.beginCenterProductOperation('one', 'stock')
  expect(() => operations.beginCenterProductOperation('one', 'stock')).toThrow(
    '이 스토어의 상품 품절 처리가 이미 진행 중입니다.',
  )
  expect(() => operations.beginCenterProductOperation('one', 'register')).toThrow(
    '상품 품절 처리가 진행 중이라 등록할 수 없습니다. 끝난 뒤 다시 시도하세요.',
  )
  operations.beginCenterProductOperation('other', 'register')()
  end()
  const endNext = operations.beginCenterProductOperation('one', 'stock')
  end()
  expect(operations.centerProductOperation('one')).toBe('stock')
  endNext()
  expect(operations.centerProductOperation('one')).toBeUndefined()
})

test('what a person starts waits for one change of a product, not for all that follow', async () => {
  const end = operations.beginCenterProductOperation('one', 'stock')
  const pause = operations.pauseChanges('one')
  end()
  expect(() => operations.beginCenterProductOperation('one', 'stock')).toThrow('끝난 뒤 다시 시도하세요.')
  const goOn = await pause
  const endDeletion = operations.beginCenterProductOperation('one', 'delete')
  goOn()
  endDeletion()
  operations.beginCenterProductOperation('one', 'stock')()
})

test('changes that persons ask for follow the present one, one after another, and go before all others', async () => {
  const end = operations.beginCenterProductOperation('one', 'stock')
  const asked = [operations.beginInTurn('one', 'stock'), operations.beginInTurn('one', 'stock')]
  end()
  for (const change of asked) {
    const endAsked = await change
    expect(() => operations.beginCenterProductOperation('one', 'stock')).toThrow('진행 중')
    endAsked()
  }
  operations.beginCenterProductOperation('one', 'stock')()
  const endDeletion = operations.beginCenterProductOperation('one', 'delete')
  await expect(operations.beginInTurn('one', 'stock')).rejects.toThrow('상품 삭제가 진행 중이라')
  endDeletion()
})

test('a change that a person asks for waits for the present product of a registration that lends the others', async () => {
  let end = operations.beginCenterProductOperation('one', 'register')
  await expect(operations.beginInTurn('one', 'stock', '가격 변경')).rejects.toThrow('가격 변경할 수 없습니다')
  const endSteps = operations.registerInSteps('one')
  const change = operations.beginInTurn('one', 'stock')
  end()
  const endChange = await change
  const next = operations.beginInTurn('one', 'register')
  endChange()
  end = await next
  endSteps()
  end()
})

test('a registration that waits between two products still counts as one', () => {
  const end = operations.beginCenterProductOperation('one', 'register')
  operations.markCenterRegisterGap('one', true)
  end()
  const endStock = operations.beginCenterProductOperation('one', 'stock')
  expect(operations.isCenterRegistering('one')).toBe(true)
  endStock()
  operations.markCenterRegisterGap('one', false)
  expect(operations.isCenterRegistering('one')).toBe(false)
})
