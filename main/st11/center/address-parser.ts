import type { St11Address } from '../../../shared/st11/address-book'

/** Reads the addresses out of the office's search page. Each is the value of a field that the person would tick. */
export function parseSt11AddressHtml(html: string): St11Address[] {
  const found = new Map<number, St11Address>()
  for (const [tag] of html.matchAll(/<input\b(?:"[^"]*"|'[^']*'|[^'">])*>/gi)) {
    if (!/\sname\s*=\s*(?:"selItm"|'selItm'|selItm(?=[\s/>]))/i.test(tag)) continue
    const [, double, single] = /\svalue\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(tag) ?? []
    const address = parseSt11AddressValue(decoded(double ?? single ?? ''))
    if (address !== undefined && !found.has(address.seq)) found.set(address.seq, address)
  }
  return [...found.values()]
}

function parseSt11AddressValue(value: string): St11Address | undefined {
  const parts = value.split('||').map((part) => part.trim())
  if (parts.length < 5) return undefined
  const [number = '', address = '', , name, isDefault = '', recipient, tel1, tel2] = parts
  const seq = /^\d+$/.test(number) ? Number(number) : 0
  if (seq === 0 || !Number.isSafeInteger(seq)) return undefined
  return {
    seq,
    name: name || address,
    address,
    isDefault: isDefault.toUpperCase() === 'Y',
    recipient: recipient || undefined,
    tel1: tel1 || undefined,
    tel2: tel2 || undefined,
  }
}

const NAMED: readonly (readonly [RegExp, string])[] = [
  // First, because the office encodes some of its texts twice.
  [/&amp;/g, '&'],
  [/&quot;/g, '"'],
  [/&#39;/g, "'"],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
]

const decoded = (text: string): string =>
  NAMED.reduce((result, [reference, character]) => result.replaceAll(reference, character), text)
    .replaceAll(/&#(\d+);/g, (reference, code: string) => characterOf(Number(code), reference))
    .replaceAll(/&#x([\da-f]+);/gi, (reference, code: string) =>
      characterOf(Number.parseInt(code, 16), reference),
    )

const characterOf = (code: number, otherwise: string) =>
  code <= 0x10ffff ? String.fromCodePoint(code) : otherwise
