/** Cuts text that arrives in pieces into lines. `end` hands on what came after the last line feed. */
export function lineReader(onLine: (line: string) => void) {
  let rest = ''
  return {
    read(text: string) {
      const lines = (rest + text).split(/\r?\n/)
      rest = lines.pop() ?? ''
      for (const line of lines) onLine(line)
    },
    end() {
      if (rest !== '') onLine(rest)
      rest = ''
    },
  }
}
