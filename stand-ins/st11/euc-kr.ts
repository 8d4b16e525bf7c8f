import type { Answer } from '../server'

const decoder = new TextDecoder('euc-kr')

/** The bytes of every character that needs two. */
const bytesOf = new Map<string, readonly [number, number]>()
for (let first = 0x81; first <= 0xfe; first++) {
  for (let second = 0x41; second <= 0xfe; second++) {
    const character = decoder.decode(Uint8Array.of(first, second))
    if (character.length === 1 && character !== '\uFFFD') bytesOf.set(character, [first, second])
  }
}

/** Like most of the office's older answers: in EUC-KR, which only some of them say. */
export const inEucKr = (text: string, contentType = 'text/html'): Answer => ({
  status: 200,
  headers: { 'content-type': contentType },
  body: Uint8Array.from(
    Array.from(text).flatMap((character) => bytesOf.get(character) ?? [character.codePointAt(0) ?? 0]),
  ),
})
