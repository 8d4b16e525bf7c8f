import { expect, expectTypeOf, test } from 'vitest'
import type { WebPage } from '../../platform/shell'
import { pageScript } from './page-script'

const module = {
  echo: (...values: unknown[]) => values,
  greet: async (name: string, times = 2) => `${name}!`.repeat(times),
}
const text =
  '(() => ({ echo: (...values) => values, greet: async (name, times = 2) => `${name}!`.repeat(times) }))()'
const script = pageScript<typeof module>(text)
// oxlint-disable-next-line no-eval -- what a page does with it
const run = (expression: string): unknown => (0, eval)(expression)

test('arguments arrive as they are and never become part of the script', () => {
  const hostile = [
    '"); globalThis.broken = 1; ("',
    "'`${1}`",
    '\u2028</script>\\',
    JSON.parse('{"__proto__":{"a":1}}'),
  ]
  expect(run(script.call('echo', ...hostile))).toEqual(hostile)
  expect('broken' in globalThis).toBe(false)
  expect(JSON.stringify(run(script.call('echo', hostile.at(-1))))).toBe('[{"__proto__":{"a":1}}]')
})

test('an argument left out stays left out, and the answer has its type', async () => {
  expect(await run(script.call('greet', '안녕', undefined))).toBe('안녕!안녕!')
  const ask = (page: WebPage) => page.run(script.call('greet', '안녕'))
  expectTypeOf(ask).returns.resolves.toEqualTypeOf<string>()
})
