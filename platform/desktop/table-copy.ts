/**
 * A table as spreadsheets take it from the clipboard. Each cell arrives as the text it is: no formula runs, postal codes
 * keep their zeros and long numbers their digits.
 */
export function tableMarkup(rows: readonly (readonly string[])[]): string {
  const cell = (text: string) => `<td ${AS_TEXT}>${escaped(text)}</td>`
  const row = (cells: readonly string[]) => `<tr>${cells.map(cell).join('')}</tr>`
  return `<meta charset="utf-8"><table>${rows.map(row).join('')}</table>`
}

/** The same for programs that take plain text only. Those that calculate would run some texts as formulas. */
export const tableText = (rows: readonly (readonly string[])[]): string =>
  rows.map((cells) => cells.map(harmless).join('\t')).join('\n')

/** What Excel and LibreOffice call the format of a text cell. */
const AS_TEXT = `style="mso-number-format:'\\@'" sdnum="1042;0;@"`

const escaped = (text: string) =>
  text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replace(/\r\n?|\n/g, '<br>')

/** An opening quotation mark would take the next cells into this one. */
const harmless = (text: string) => text.replace(/[\t\r\n]/g, ' ').replace(/^(?=\s*[=+\-@"])/, "'")
