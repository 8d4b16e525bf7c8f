import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

const full = () => {
  throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
}

const { writeFileSync, appendFileSync } = fs
/** How many troubles fill it at the moment. */
let count = 0

/** From now on files can be read and deleted, but nothing can be written into them. Returns what ends it. */
export function fillDisk(): () => void {
  count++
  Object.assign(fs, { writeFileSync: full, appendFileSync: full })
  syncBuiltinESMExports()
  return () => {
    if (--count > 0) return
    Object.assign(fs, { writeFileSync, appendFileSync })
    syncBuiltinESMExports()
  }
}

export const isDiskFull = (): boolean => count > 0
