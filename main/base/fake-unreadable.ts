import { mkdirSync, renameSync, rmdirSync } from 'node:fs'

/** For tests: the file can't be read until the returned function is called. Then it is as it was. */
export function makeUnreadable(file: string): () => void {
  renameSync(file, `${file}.hidden`)
  // A folder cannot be read as a file, not even by the root user.
  mkdirSync(file)
  return () => {
    rmdirSync(file)
    renameSync(`${file}.hidden`, file)
  }
}
