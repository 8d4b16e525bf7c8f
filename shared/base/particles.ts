/** The forms of a Korean particle: after a consonant, then after a vowel. */
type Particle = '이/가' | '을/를' | '은/는'

/** Digits are read aloud: 영, 일, 삼, 육, 칠 and 팔 end with a consonant. */
const CLOSED_DIGITS = '013678'
const FIRST_SYLLABLE = 0xac_00
/** Each syllable without a final consonant is followed by those with its 27 finals. */
const FINALS = 28

/** Adds the form of the particle that goes with the word. Other letters count as ending with a vowel. */
export function withParticle(word: string, particle: Particle): string {
  const last = /[가-힣\d](?=[^\p{L}\d]*$)/u.exec(word)?.[0] ?? 'a'
  const isClosed = /\d/.test(last)
    ? CLOSED_DIGITS.includes(last)
    : last >= '가' && (last.charCodeAt(0) - FIRST_SYLLABLE) % FINALS > 0
  return word + particle.split('/')[isClosed ? 0 : 1]
}
