import type { Shell } from '../../platform/shell'
import type { Works } from '../../shared/bridge-contract'
import { notBuilt } from './not-built'

/** What the main process does for each request of the page. */
export function worksOf({ shell }: { shell: Shell }): Works {
  return {
    ...notBuilt,
    app: {
      ...notBuilt.app,
      copyText: (text) => shell.clipboard.writeText(text),
    },
  }
}
