import { readFileSync } from 'node:fs'

/** Returns the path of a SmartStore category, or its id where the list has none: newer categories are missing. */
export function categoryNames(list: string): (categoryId: string) => string {
  let names: ReadonlyMap<string, string> | undefined
  return (categoryId) => (names ??= namesIn(list)).get(categoryId) ?? categoryId
}

function namesIn(list: string): Map<string, string> {
  const lines = readFileSync(list, 'utf8').trim().split('\n')
  return new Map(
    lines.map((line) => {
      const [id = '', path = ''] = line.split('\t')
      return [id, path]
    }),
  )
}
