import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { ZipFile } from 'yazl'
import { readWorkbook } from './workbook'
import { type PackedFile, unzip, zip } from './zip'

const textOf = async (one: PackedFile | undefined) => new TextDecoder().decode(await one?.bytes())

const file = (name: string, ...pieces: string[]) =>
  [name, pieces.map((piece) => new TextEncoder().encode(piece))] as const

test('files keep their content and order', async () => {
  const long = '한글 '.repeat(100_000)
  const archive = await zip([file('b.txt', long), file('a/leer.txt'), file('a/a.txt', '가', '나')])
  expect(archive.length).toBeLessThan(10_000)
  const files = await unzip(archive)
  const texts = await Promise.all([...files].map(async ([name, one]) => [name, await textOf(one)]))
  expect(texts).toEqual([
    ['b.txt', long],
    ['a/leer.txt', ''],
    ['a/a.txt', '가나'],
  ])
})

test('a small archive in the format for large ones is read, as many services send it', async () => {
  const archive = new ZipFile()
  archive.addBuffer(Buffer.from('text'), 'a.txt', { forceZip64Format: true })
  archive.end()
  const files = await unzip(await buffer(archive.outputStream))
  expect(await textOf(files.get('a.txt'))).toBe('text')
})

test('what is no archive, or fails while it is packed, is told', async () => {
  await expect(unzip(new TextEncoder().encode('<html>busy</html>'))).rejects.toThrow()
  const broken = (function* () {
    yield new Uint8Array(1)
    throw new Error('no more')
  })()
  await expect(zip([['a', broken]])).rejects.toThrow('no more')
  await expect(readWorkbook(await zip([file('a.txt')]))).rejects.toThrow('no workbook')
})

test('the values of a workbook are read as programs write them', async () => {
  const workbook = await zip([
    file(
      'xl/workbook.xml',
      `<x:workbook xmlns:x="m" xmlns:r="r"><x:sheets><x:sheet name="List &amp; more" sheetId="1" r:id="rId7"/>`,
      `<x:sheet name="empty" sheetId="2" r:id="rId8"/></x:sheets></x:workbook>`,
    ),
    file(
      'xl/_rels/workbook.xml.rels',
      `<Relationships><Relationship Id="rId7" Target="/xl/worksheets/sheet9.xml"/>`,
      `<Relationship Id="rId8" Target="worksheets/sheet1.xml"/></Relationships>`,
    ),
    file(
      'xl/sharedStrings.xml',
      `<sst><si><t>상품번호</t></si><si><r><t>굵은 </t></r><r><t>글</t></r><rPh><t>gul</t></rPh></si></sst>`,
    ),
    file('xl/worksheets/sheet1.xml', `<worksheet><sheetData/></worksheet>`),
    file(
      'xl/worksheets/sheet9.xml',
      `<worksheet><sheetData><row r="1"><c r="A1" t="s"><v>0</v></c><c r="AB1" t="s"><v>1</v></c></row>`,
      `<row r="2"><c r="A2"/></row><row r="5"><c><v>12.5</v></c><c t="inlineStr"><is><t>a&lt;b</t></is></c>`,
      `<c t="b"><v>1</v></c><c t="str"><f>A1</f><v>00123</v></c></row></sheetData></worksheet>`,
    ),
  ])
  expect(await readWorkbook(workbook)).toEqual([
    {
      name: 'List & more',
      rows: [
        ['상품번호', ...Array.from({ length: 26 }, () => ''), '굵은 글'],
        [12.5, 'a<b', true, '00123'],
      ],
    },
    { name: 'empty', rows: [] },
  ])
})

test('a small file that would fill the memory is refused', async () => {
  const book = (cells: string, sheets = 1) =>
    zip([
      file(
        'xl/workbook.xml',
        `<workbook><sheets>${'<sheet name="a" r:id="1"/>'.repeat(sheets)}</sheets></workbook>`,
      ),
      file('xl/_rels/workbook.xml.rels', `<a><Relationship Id="1" Target="a.xml"/></a>`),
      file('xl/a.xml', `<worksheet>${cells}</worksheet>`),
    ])
  const cell = (address: string) => `<row><c r="${address}"><v>1</v></c></row>`
  expect((await readWorkbook(await book(cell('XFD1'))))[0]?.rows[0]).toHaveLength(16_384)
  await expect(readWorkbook(await book(cell('ZZZZZ1')))).rejects.toThrow('beyond the last column')
  await expect(readWorkbook(await book(cell('XFD1').repeat(70), 20))).rejects.toThrow('too many cells')
})
