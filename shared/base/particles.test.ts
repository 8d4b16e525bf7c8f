import { expect, test } from 'vitest'
import { withParticle } from './particles'

test.each([
  ['출고지', '이/가', '출고지가'],
  ['발송예정일 템플릿', '이/가', '발송예정일 템플릿이'],
  ['반품지(본사)', '을/를', '반품지(본사)를'],
  ['주문 1203', '은/는', '주문 1203은'],
  ['주문 1204', '은/는', '주문 1204는'],
  ['Claude', '을/를', 'Claude를'],
] as const)('%s takes its form of %s', (word, particle, text) => {
  expect(withParticle(word, particle)).toBe(text)
})
