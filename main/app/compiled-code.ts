import { readdirSync, rmSync } from 'node:fs'
import module from 'node:module'
import { join } from 'node:path'
import { codeOf, reportStray } from '../base/errors'

const folderIn = (dataFolder: string) => join(dataFolder, 'compiled')

/**
 * Keeps the compiled form of all code that is loaded after this: at each start, compiling its text takes longer than
 * running it.
 */
export function keepCompiledCode(dataFolder: string, version: string) {
  // Node 20 has no such function.
  const keepCompiled: unknown = Reflect.get(module, 'enableCompileCache')
  if (typeof keepCompiled === 'function') keepCompiled(join(folderIn(dataFolder), version))
}

/** Deletes what earlier versions have left. Nobody else does, and each leaves a megabyte. */
export function dropOldCode(dataFolder: string, version: string) {
  const folder = folderIn(dataFolder)
  try {
    for (const name of readdirSync(folder)) {
      if (name !== version) rmSync(join(folder, name), { recursive: true, force: true })
    }
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') reportStray(error)
  }
}
