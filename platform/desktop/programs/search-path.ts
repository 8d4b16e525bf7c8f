import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

export function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

/** Returns the path of the first of these programs that the search path leads to. */
export function onSearchPath(...names: string[]): string | undefined {
  const folders = (process.env['PATH'] ?? '').split(delimiter).filter((folder) => isAbsolute(folder))
  for (const name of names) {
    const file = folders.map((folder) => join(folder, name)).find(isProgram)
    if (file !== undefined) return file
  }
  return undefined
}
