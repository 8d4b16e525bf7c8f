/** The key that a shortcut means, also while the keyboard is set to Korean. */
export function shortcutKey({ key, code, shiftKey }: KeyboardEvent): string {
  const letter = /^Key([A-Z])$/.exec(code)?.[1]
  if (letter === undefined || !/^[ㄱ-ㅣ]$/.test(key)) return key
  return shiftKey ? letter : letter.toLowerCase()
}
