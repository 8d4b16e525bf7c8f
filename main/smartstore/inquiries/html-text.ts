const names: ReadonlyMap<string, string> = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
  ['nbsp', ' '],
  ['hellip', '…'],
  ['ndash', '–'],
  ['mdash', '—'],
  ['bull', '•'],
  ['copy', '©'],
  ['reg', '®'],
])

/** The text of a message that the center keeps as HTML. */
export function htmlText(html: string): string {
  return (
    html
      .replaceAll(/<(script|style)(?=[\s/>])[^>]*>.*?<\/\1\s*>/gis, '')
      .replaceAll(/<br\s*\/?\s*>/gi, '\n')
      .replaceAll(/<\/(?:p|div|li|h[1-6])\s*>/gi, '\n')
      .replaceAll(/<[^>]*>/g, '')
      // Only now, so that a tag that the customer has typed stays visible.
      .replaceAll(/&(?:#(\d+)|#x([\da-f]+)|([a-z]+));/gi, (reference, decimal, hexadecimal, name) => {
        if (name !== undefined) return names.get(name.toLowerCase()) ?? reference
        return character(decimal === undefined ? Number.parseInt(hexadecimal, 16) : Number(decimal))
      })
      .replaceAll(/\r\n?/g, '\n')
      .trim()
  )
}

function character(code: number): string {
  const isOne = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff)
  return isOne ? String.fromCodePoint(code) : '\uFFFD'
}
