import { expect, test } from 'vitest'
import { scriptLiteral } from '../../../stand-ins/smartstore/inquiries/script-literal'
import { htmlText } from './html-text'
import { inquiryOf } from './inquiry-rows'
import { parseScriptLiteral } from './script-literal'

test.each<[source: string, value: unknown]>([
  [` {a: [true, null, -1.5e3], 'b': "x", "c d": {}} \u3000`, { a: [true, null, -1500], b: 'x', 'c d': {} }],
  [String.raw`'\x41\u00e9\ud83d\ude00\'\/\n'`, "Aé😀'/\n"],
  [`"it's\n<b>"`, "it's\n<b>"],
  ['{a: 1, a: 2}', { a: 2 }],
  [`${'['.repeat(101)}${']'.repeat(101)}`, expect.any(Array)],
])('the notation of page scripts is read: %s', (source, value) => {
  expect(parseScriptLiteral(source)).toEqual(value)
})

test('whatever a key is called, it is a key', () => {
  const read = parseScriptLiteral('{__proto__: {admin: true}, constructor: 1}')
  expect(Object.keys(Object(read))).toEqual(['__proto__', 'constructor'])
  expect(Object(read).admin).toBeUndefined()
  const value = { 'a-b': ["'", '\\', '\r\n'], c: null }
  expect(parseScriptLiteral(scriptLiteral(value))).toEqual(value)
})

test.each([
  '{a: 1,}',
  '[1,]',
  '[1,,2]',
  '{1a: 1}',
  '{: 1}',
  '01',
  '+1',
  '.5',
  '1.',
  '1e400',
  'true1',
  'undefined',
  'alert(1)',
  '{};',
  '1 // 고객',
  "'고객",
  String.raw`'\q'`,
  String.raw`'\u12'`,
  '',
  `${'['.repeat(102)}${']'.repeat(102)}`,
])('anything else is refused without being repeated: %s', (source) => {
  expect(() => parseScriptLiteral(source)).toThrow(/^문의 응답 형식 오류$/)
})

test.each([
  ['<p>a</p><p>b</p>', 'a\nb'],
  ['a<BR />b', 'a\nb'],
  ['<script type="x">a<b</script >y<STYLE>p{}</STYLE>', 'y'],
  ['&AMP;&lt;b&gt;&#65;&#x1F600;&nbsp;.', '&<b>A😀 .'],
  ['&#0;&#xD800;&#x110000;&frac;', '\uFFFD\uFFFD\uFFFD&frac;'],
  [' <div>a\r\nb\rc</div> ', 'a\nb\nc'],
])('the text of %s', (html, text) => {
  expect(htmlText(html)).toBe(text)
})

test.each([
  ['customer', '2026.11.12 10:20:30', '2026-11-12T01:20:30Z'],
  ['product', '2026-11-12T10:20:30.000+09:00', '2026-11-12T01:20:30Z'],
  ['product', '2026-11-12T10:20:30', '2026-11-12T01:20:30Z'],
  ['product', '2026-11-12T10:20:30Z', '2026-11-12T10:20:30Z'],
] as const)('a time of the %s list is read wherever the computer is: %s', (source, regDate, time) => {
  const { askedAt } = inquiryOf(
    { storeId: 's', title: '' },
    source,
    { row: { id: 1, regDate }, detail: {} },
    0,
  )
  expect(askedAt).toBe(Date.parse(time))
})

test('a question of which little is known is still one', () => {
  const store = { storeId: 's1', title: '하나생활마켓' }
  const row = {
    id: 7,
    regDate: '어제',
    inquiryCategory: '기타 문의',
    inquiryMemberId: 'dasom12',
    productNo: 12,
  }
  expect(inquiryOf(store, 'customer', { row, detail: { productName: '수건' } }, 5000)).toEqual({
    key: 'customer:7',
    source: 'customer',
    storeId: 's1',
    storeTitle: '하나생활마켓',
    category: '기타',
    askedAt: 0,
    waitingMs: 0,
    writer: 'da***',
    productName: '수건',
    productNo: '12',
    question: '',
  })
})
