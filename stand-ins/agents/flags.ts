/** Ends the program as a command line does that is not understood. */
export function refuse(message: string): never {
  console.error(`error: ${message}`)
  process.exit(1)
}

/** Reads a command line as strictly as the real programs do. Flags that may repeat gather their values. */
export function readFlags(given: readonly string[], known: Readonly<Record<string, 'alone' | 'value'>>) {
  const flags = new Map<string, string[]>()
  const others: string[] = []
  for (let index = 0; index < given.length; index++) {
    const word = given[index] ?? ''
    const kind = Object.hasOwn(known, word) ? known[word] : undefined
    if (kind === undefined) {
      if (word.startsWith('-') && word !== '-') refuse(`unknown option '${word}'`)
      others.push(word)
      continue
    }
    const value = kind === 'value' ? given[++index] : ''
    if (value === undefined) refuse(`option '${word}' needs a value`)
    flags.set(word, [...(flags.get(word) ?? []), value])
  }
  return { flags, others }
}
