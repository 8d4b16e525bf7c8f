// Makes assets/templates/naver-bulk-register.xlsx, which holds the place of the seller center's own form. It has the
// center's columns and everything else that such a form consists of, but the center accepts only its own.
import { createWriteStream } from 'node:fs'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { runInThisContext } from 'node:vm'
import yazl from 'yazl'
import { textOfModule } from './text-modules.mjs'

const root = join(import.meta.dirname, '..')
const { text } = await textOfModule(join(root, 'shared/products/naver/bulk-headers.ts'))
const { BULK_TEMPLATE_HEADERS: headers } = runInThisContext(text)

const escaped = (value) => value.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '&#10;')
const columnOf = (index) =>
  (index < 26 ? '' : columnOf(Math.floor(index / 26) - 1)) + String.fromCharCode(65 + (index % 26))
const LAST = columnOf(headers.length - 1)

const cell = (column, row, value, style) =>
  `<c r="${columnOf(column)}${row}" s="${style}" t="inlineStr"><is><t xml:space="preserve">${escaped(value)}</t></is></c>`
const row = (number, values, style, height) =>
  `<row r="${number}" ht="${height}" customHeight="1">${values.map((value, column) => cell(column, number, value, style)).join('')}</row>`

const groups = [
  [0, 6, '상품 기본정보'],
  [12, 22, '옵션·추가상품'],
  [22, 25, '상품 이미지·상세'],
  [34, 50, '배송정보'],
  [50, 59, '상품정보제공고시·A/S'],
  [59, 81, '할인·혜택'],
]
const labels = headers.map((_, column) => groups.find(([first]) => first === column)?.[2] ?? '')
const merged = groups.map(([first, end]) => `<mergeCell ref="${columnOf(first)}1:${columnOf(end - 1)}1"/>`)

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
const xml = (content) => `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${content}`

const files = {
  '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="${TYPE}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${TYPE}.worksheet+xml"/><Override PartName="/xl/worksheets/sheet2.xml" ContentType="${TYPE}.worksheet+xml"/><Override PartName="/xl/styles.xml" ContentType="${TYPE}.styles+xml"/></Types>`,
  '_rels/.rels': `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${RELATIONS}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
  'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><sheets><sheet name="일괄등록" sheetId="1" r:id="rId1"/><sheet name="임시 양식" sheetId="2" r:id="rId2"/></sheets></workbook>`,
  'xl/_rels/workbook.xml.rels': `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${RELATIONS}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="rId2" Type="${RELATIONS}/worksheet" Target="worksheets/sheet2.xml"/><Relationship Id="rId3" Type="${RELATIONS}/styles" Target="styles.xml"/></Relationships>`,
  'xl/styles.xml': `<styleSheet xmlns="${MAIN}"><fonts count="2"><font><sz val="10"/></font><font><b/><sz val="10"/></font></fonts><fills count="3"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill><fill><patternFill patternType="solid"><fgColor rgb="FFE8F5E9"/></patternFill></fill></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="3"><xf/><xf fontId="1" fillId="2" applyFont="1" applyFill="1" applyAlignment="1"><alignment horizontal="center" vertical="center" wrapText="1"/></xf><xf applyAlignment="1"><alignment vertical="top" wrapText="1"/></xf></cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>`,
  'xl/worksheets/sheet1.xml': `<worksheet xmlns="${MAIN}"><dimension ref="A1:${LAST}4"/><sheetViews><sheetView workbookViewId="0"><pane ySplit="2" topLeftCell="A3" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews><cols><col min="1" max="${headers.length}" width="18" customWidth="1"/></cols><sheetData>${row(1, labels, 1, 20)}${row(2, headers, 1, 48)}${row(3, ['이 행부터 상품을 입력하세요. 안내 문구는 지우고 등록하세요.', '안내 시트 보기'], 2, 60)}<row r="4"/></sheetData><mergeCells count="${merged.length}">${merged.join('')}</mergeCells><dataValidations count="1"><dataValidation type="list" allowBlank="1" sqref="D3:D502"><formula1>"신상품,중고상품"</formula1></dataValidation></dataValidations><hyperlinks><hyperlink ref="B3" location="'임시 양식'!A1" display="안내"/></hyperlinks></worksheet>`,
  'xl/worksheets/sheet2.xml': `<worksheet xmlns="${MAIN}"><dimension ref="A1"/><sheetData>${row(1, ['스마트스토어센터 > 상품관리 > 상품 일괄등록에서 받은 양식으로 이 파일을 바꾸세요.'], 2, 20)}</sheetData></worksheet>`,
}

const archive = new yazl.ZipFile()
for (const [name, content] of Object.entries(files)) {
  // The same file each time, so that only a change of the form changes it.
  archive.addBuffer(Buffer.from(xml(content)), name, { mtime: new Date(2027, 0, 1), forceDosTimestamp: true })
}
archive.end()
await pipeline(
  archive.outputStream,
  createWriteStream(join(root, 'assets/templates/naver-bulk-register.xlsx')),
)
