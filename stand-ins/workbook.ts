import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'

/* Spreadsheets as seller centers export them. */

const escaped = (value: string) => value.replaceAll(/[&<>]/g, (sign) => `&#${sign.codePointAt(0)};`)

const cell = (value: string | number) =>
  typeof value === 'number'
    ? `<c><v>${value}</v></c>`
    : `<c t="inlineStr"><is><t>${escaped(value)}</t></is></c>`

export function pack(
  files: readonly (readonly [name: string, content: string | Uint8Array])[],
): Promise<Buffer> {
  const archive = new ZipFile()
  for (const [name, content] of files) archive.addBuffer(Buffer.from(content), name)
  archive.end()
  return buffer(archive.outputStream)
}

/** `range`: where the file says that its cells are, right or wrong. */
export function workbook(
  name: string,
  rows: readonly (readonly (string | number)[])[],
  { range }: { range?: string } = {},
): Promise<Buffer> {
  const sheet = rows.map((row) => `<row>${row.map(cell).join('')}</row>`).join('')
  const dimension = range === undefined ? '' : `<dimension ref="${range}"/>`
  return pack([
    [
      'xl/workbook.xml',
      `<workbook xmlns:r="r"><sheets><sheet name="${name}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    ],
    [
      'xl/_rels/workbook.xml.rels',
      '<Relationships><Relationship Id="rId1" Target="worksheets/sheet1.xml"/></Relationships>',
    ],
    ['xl/worksheets/sheet1.xml', `<worksheet>${dimension}<sheetData>${sheet}</sheetData></worksheet>`],
  ])
}
