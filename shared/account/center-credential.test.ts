import { expect, test } from 'vitest'
import {
  type SmartstoreCredential,
  resolveSmartstoreCredential,
  validateCredentialsDocument,
} from './center-credential'

const login = { username: 'hana', password: ' pw ' }
const whole = { kovela: { email: 'a@b', password: 'p' }, smartstore: { a: login }, toss: { a: login } }

test.each<{ fault: string; document: unknown; left: unknown }>([
  { fault: 'a list', document: [], left: {} },
  { fault: 'an account without password', document: { ...whole, kovela: { email: 'a@b' } }, left: {} },
  {
    fault: 'one toss login without password',
    document: { ...whole, toss: { a: login, b: { username: 'x' } } },
    left: {},
  },
  { fault: 'the same in st11', document: { ...whole, st11: { a: { username: 'x' } } }, left: whole },
  {
    fault: 'an unknown method',
    document: { smartstore: { a: { ...login, method: 'magic' }, b: { ...login, method: 'naver' } } },
    left: { smartstore: { a: login, b: { ...login, method: 'naver' } } },
  },
  { fault: 'unknown parts', document: { ...whole, more: 1, st11: null }, left: whole },
])('of a document with $fault there remains what can be trusted', ({ document, left }) => {
  expect(validateCredentialsDocument(document)).toEqual(left)
})

test('a login of a store with any name is kept as an entry of its own', () => {
  const document = validateCredentialsDocument(JSON.parse(`{"toss":{"__proto__":${JSON.stringify(login)}}}`))
  expect(Object.keys(document.toss ?? {})).toEqual(['__proto__'])
})

const saved: SmartstoreCredential = { username: 'hana', password: 'old', method: 'naver' }

test.each([
  { username: ' hana ', method: undefined, kept: 'naver' },
  { username: 'hana', method: 'commerce', kept: 'commerce' },
  { username: 'hana', method: 'magic', kept: undefined },
  { username: 'dori', method: undefined, kept: undefined },
])('saving $username with method $method keeps $kept', ({ username, method, kept }) => {
  expect(resolveSmartstoreCredential(saved, username, ' new ', method)).toEqual({
    username: username.trim(),
    password: ' new ',
    ...(kept && { method: kept }),
  })
})
