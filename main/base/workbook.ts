import { posix } from 'node:path'
import { SaxesParser, type SaxesTagPlain } from 'saxes'
import { type PackedFile, unzip } from './zip'

export type Cell = string | number | boolean

export interface Sheet {
  name: string
  /** Without blank rows. Blank cells before the last one of a row are empty texts. */
  rows: Cell[][]
}

/** Excel's last column is XFD. */
const MOST_COLUMNS = 16_384
/** In the whole workbook, with the blank ones between them. The largest export of a center has a few million. */
const MOST_CELLS = 20_000_000

/** What may still come. Several sheets may name one file, so a small workbook can hold any number of cells. */
class Room {
  #left = MOST_CELLS

  take(count: number) {
    this.#left -= count
    if (this.#left < 0) throw new Error('The workbook has too many cells')
  }
}

/** Reads the values in a spreadsheet (`.xlsx`), such as a seller center offers for download. Rejects for other files. */
export async function readWorkbook(bytes: Uint8Array): Promise<Sheet[]> {
  const files = await unzip(bytes)
  const room = new Room()
  const targets = new Map<string, string>()
  await parse(files.get('xl/_rels/workbook.xml.rels'), {
    opened({ attributes }) {
      room.take(1)
      // Relative to the folder of the workbook, unless it begins with a slash.
      targets.set(attributes.Id ?? '', posix.resolve('/xl', attributes.Target ?? '').slice(1))
    },
  })
  const sheets: { name: string; file: PackedFile | undefined }[] = []
  const workbook = files.get('xl/workbook.xml')
  if (workbook === undefined) throw new Error('The file is no workbook')
  await parse(workbook, {
    opened({ attributes }, tag) {
      if (tag !== 'sheet') return
      room.take(1)
      const id = Object.entries(attributes).find(([name]) => name.endsWith(':id'))?.[1]
      sheets.push({ name: attributes.name ?? '', file: files.get(targets.get(id ?? '') ?? '') })
    },
  })
  const texts = await sharedTexts(files.get('xl/sharedStrings.xml'), room)
  const read: Sheet[] = []
  // One after the other needs less memory.
  for (const { name, file } of sheets) read.push({ name, rows: await rowsOf(file, texts, room) })
  return read
}

/** The texts that cells name by their position. */
async function sharedTexts(file: PackedFile | undefined, room: Room): Promise<string[]> {
  const texts: string[] = []
  await parse(file, {
    opened(_, tag) {
      if (tag !== 'si') return
      room.take(1)
      texts.push('')
    },
    // A text may consist of several parts with different fonts.
    text(text, tag) {
      if (tag === 't') texts[texts.length - 1] += text
    },
  })
  return texts
}

async function rowsOf(file: PackedFile | undefined, texts: readonly string[], room: Room): Promise<Cell[][]> {
  const rows: Cell[][] = []
  let row: Cell[] = []
  let column = 0
  let type = ''
  let value = ''
  await parse(file, {
    opened({ attributes }, tag) {
      if (tag === 'row') {
        row = []
        column = 0
      }
      if (tag !== 'c') return
      // Cells without an address follow the one before.
      column = attributes.r === undefined ? column + 1 : columnOf(attributes.r)
      type = attributes.t ?? 'n'
      value = ''
    },
    text(text, tag) {
      if (tag === 'v' || tag === 't') value += text
    },
    closed(tag) {
      if (tag === 'row' && row.length > 0) rows.push(row)
      if (tag !== 'c' || value === '') return
      if (!(column >= 1 && column <= MOST_COLUMNS))
        throw new Error('The workbook has a cell beyond the last column')
      room.take(Math.max(0, column - row.length))
      // Joins the pieces that a long text was read in. They would need many times its memory.
      value.charCodeAt(0)
      while (row.length < column - 1) row.push('')
      row[column - 1] = cellOf(type, value, texts)
    },
  })
  return rows
}

function cellOf(type: string, value: string, texts: readonly string[]): Cell {
  if (type === 's') return texts[Number(value)] ?? ''
  if (type === 'b') return value === '1'
  return type === 'n' ? Number(value) : value
}

/** The number of the column, from 1, of an address such as AB12. */
function columnOf(address: string): number {
  let column = 0
  for (const letter of address.replace(/\d+$/, '')) column = column * 26 + Number.parseInt(letter, 36) - 9
  return column
}

interface Parts {
  /** `tag` is the name without the prefix that some programs write. */
  opened?: (element: SaxesTagPlain, tag: string) => void
  /** `tag` is the element that directly contains the text. */
  text?: (text: string, tag: string) => void
  closed?: (tag: string) => void
}

async function parse(file: PackedFile | undefined, { opened, text, closed }: Parts) {
  if (file === undefined) return
  const parser = new SaxesParser()
  const open: string[] = []
  /** Notes on how an Asian text is pronounced, which are not part of it. */
  const isSpoken = () => open.includes('rPh')
  parser.on('opentag', (element) => {
    const tag = element.name.slice(element.name.indexOf(':') + 1)
    open.push(tag)
    opened?.(element, tag)
  })
  const read = (found: string) => {
    if (!isSpoken()) text?.(found, open.at(-1) ?? '')
  }
  parser.on('text', read)
  parser.on('cdata', read)
  parser.on('closetag', () => closed?.(open.pop() ?? ''))
  const decoder = new TextDecoder()
  for await (const piece of await file.pieces()) parser.write(decoder.decode(piece, { stream: true }))
  parser.write(decoder.decode()).close()
}
