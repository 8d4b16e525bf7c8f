import type { Shell } from '../../platform/shell'
import type { Cleanup } from '../base/cleanup'
import type { Clock } from '../base/clock'
import type { Diagnostics } from '../diagnostics/logger'
import type { CommandLine } from './command-line'
import type { EmitToPage } from './page-events'
import type { Services } from './services'

/** What every part of the application stands on. */
export interface AppContext {
  shell: Shell
  line: CommandLine
  clock: Clock
  dataFolder: string
  /** The path of a file in it. */
  file: (name: string) => string
  diagnostics: Diagnostics
  emit: EmitToPage
  services: Services
  /** What must end before the process does. */
  ends: Cleanup
}
