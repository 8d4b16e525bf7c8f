import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

const full = () => {
  throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
}

/** From now on files can be read and deleted, but nothing can be written into them. Returns what ends it. */
export function fillDisk(): () => void {
  const { writeFileSync, appendFileSync } = fs
  Object.assign(fs, { writeFileSync: full, appendFileSync: full })
  syncBuiltinESMExports()
  return () => {
    Object.assign(fs, { writeFileSync, appendFileSync })
    syncBuiltinESMExports()
  }
}
