import { readFileSync } from 'node:fs'
import { join } from 'node:path'

const { version } = JSON.parse(readFileSync(join(import.meta.dirname, '../package.json'), 'utf8'))

/** Constants that the build puts into the code. */
const list = (text = '') => JSON.stringify(text.split(',').filter(Boolean))

export const constants = (release = false) => ({
  RELEASE: String(release),
  /** A trial of the updates packages the same code under two versions. */
  VERSION: JSON.stringify(process.env.KOVELA_VERSION || version),
  /** The folder of the release feed, and the keys of which one has to have signed it (see tools/package/README.md). */
  UPDATE_FEED: JSON.stringify(process.env.KOVELA_UPDATE_FEED || 'https://updates.kovela.example/'),
  UPDATE_KEYS: list(process.env.KOVELA_UPDATE_KEYS),
  /** Address of the public user guide. */
  GUIDE_BASE: JSON.stringify(process.env.KOVELA_GUIDE_BASE || 'https://www.kovela.example/guide'),
})
