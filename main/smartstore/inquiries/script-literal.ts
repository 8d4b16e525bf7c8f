import { CodedError } from '../../base/errors'

/** Never holds any part of the response, because that is what customers wrote. */
export class InquiryFormatError extends CodedError {
  constructor(message = '문의 응답 형식 오류') {
    super('INQUIRY_FORMAT', message, { cls: 'drift' })
  }
}

const DEEPEST = 100

/** What a character after a backslash stands for. */
const escapes: ReadonlyMap<string, string> = new Map([
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
  ['b', '\b'],
  ['f', '\f'],
  ['\\', '\\'],
  ["'", "'"],
  ['"', '"'],
  ['/', '/'],
])
const words: ReadonlyMap<string, boolean | null> = new Map([
  ['true', true],
  ['false', false],
  ['null', null],
])

/**
 * Reads data in the notation of the center's page scripts: JSON, but also with single quotes and bare names as keys. It
 * is parsed, never run. Throws an `InquiryFormatError` for everything else.
 */
export function parseScriptLiteral(source: string): unknown {
  const reader = new Reader(source)
  const value = reader.value(0)
  reader.end()
  return value
}

class Reader {
  #at = 0

  constructor(private readonly source: string) {}

  end() {
    this.#space()
    if (this.#at < this.source.length) throw new InquiryFormatError()
  }

  value(depth: number): unknown {
    if (depth > DEEPEST) throw new InquiryFormatError()
    this.#space()
    const first = this.source[this.#at]
    if (first === '"' || first === "'") return this.#text(first)
    if (this.#skip('{')) {
      // It also makes an ordinary member of a key like `__proto__`.
      return Object.fromEntries(this.#list('}', () => this.#member(depth + 1)))
    }
    if (this.#skip('[')) return this.#list(']', () => this.value(depth + 1))
    const word = this.#match(/[A-Za-z_$][\w$]*/y)
    if (word !== '') {
      const value = words.get(word)
      if (value === undefined) throw new InquiryFormatError()
      return value
    }
    const digits = this.#match(/-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y)
    const number = Number(digits)
    if (digits === '' || !Number.isFinite(number)) throw new InquiryFormatError()
    return number
  }

  #member(depth: number): [string, unknown] {
    this.#space()
    const first = this.source[this.#at]
    const key = first === '"' || first === "'" ? this.#text(first) : this.#match(/[A-Za-z_$][\w$]*/y)
    if (key === '' && first !== '"' && first !== "'") throw new InquiryFormatError()
    this.#expect(':')
    return [key, this.value(depth)]
  }

  #list<Item>(end: string, item: () => Item): Item[] {
    if (this.#skip(end)) return []
    const items = [item()]
    while (!this.#skip(end)) {
      this.#expect(',')
      items.push(item())
    }
    return items
  }

  #text(quote: '"' | "'"): string {
    this.#at += 1
    let text = ''
    for (;;) {
      text += this.#match(quote === '"' ? /[^"\\]*/y : /[^'\\]*/y)
      const next = this.source[this.#at]
      if (next === undefined) throw new InquiryFormatError()
      this.#at += 1
      if (next === quote) return text
      text += this.#escaped()
    }
  }

  #escaped(): string {
    const code = this.#match(/u[\da-fA-F]{4}|x[\da-fA-F]{2}/y)
    if (code !== '') return String.fromCharCode(Number.parseInt(code.slice(1), 16))
    const character = escapes.get(this.source[this.#at] ?? '')
    if (character === undefined) throw new InquiryFormatError()
    this.#at += 1
    return character
  }

  #space() {
    this.#match(/\s*/y)
  }

  #skip(character: string): boolean {
    this.#space()
    if (this.source[this.#at] !== character) return false
    this.#at += 1
    return true
  }

  #expect(character: string) {
    if (!this.#skip(character)) throw new InquiryFormatError()
  }

  /** `pattern` is sticky. Returns an empty text when it does not match here. */
  #match(pattern: RegExp): string {
    pattern.lastIndex = this.#at
    const [found = ''] = pattern.exec(this.source) ?? []
    this.#at += found.length
    return found
  }
}
