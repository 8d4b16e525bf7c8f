import { expect, test } from 'vitest'
import { cooldownMessage, detectMarketBlock } from './market-cooldown'

const BANNED = `<title>Access denied | Cloudflare</title> Error 1006 <b>Ray ID: 8f3aC0</b>
  The owner has banned your IP address (203.0.113.7).`

test.each<[string, number, string | undefined, object | undefined]>([
  ['a good answer', 200, 'error code: 1020', undefined],
  ['a plain refusal', 403, undefined, undefined],
  ['too many requests', 429, undefined, { code: '429' }],
  ['a refusal by code', 403, 'Error Code:1020', { code: '1020' }],
  ['too many requests, by code', 429, 'error code: 1015', { code: '1015' }],
  ['another code', 403, 'error code: 2001', undefined],
  ['another code with too many requests', 429, 'error code: 2001', { code: '429' }],
  ['a page that bans us', 403, BANNED, { code: '1006', rayId: '8f3aC0', ip: '203.0.113.7' }],
  ['the same of somebody else', 403, BANNED.replace('Cloudflare', ''), undefined],
  ['a word in small letters', 403, BANNED.replace('Error', 'error'), undefined],
])('tells blocks from refusals: %s', (_, status, text, block) => {
  expect(detectMarketBlock(status, text)).toEqual(block)
})

test('says why and until when', () => {
  const until = new Date(2026, 4, 1, 9, 5).getTime()
  const cooldown = { code: '1020', startedAt: 0, until, level: 0 }
  expect(cooldownMessage('st11', cooldown)).toBe(
    '11번가가 이 인터넷 주소의 접속을 막았습니다. 09:05에 다시 시작합니다.',
  )
})
