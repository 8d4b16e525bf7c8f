import { homedir } from 'node:os'
import { join } from 'node:path'
import { version } from '../../package.json'
import { createShell } from '../../platform/chromium'
import { reportStray } from '../base/errors'
import { APP_INTERNAL_NAME, ordinaryDataFolder } from './app-paths'
import { type CommandLine, readCommandLine } from './command-line'
import { start } from './start'

// One forgotten failure must not end the application that watches the orders.
process.on('unhandledRejection', reportStray)

const line = commandLine()
const shell = createShell({
  dataFolder: line.dataFolder ?? ordinaryDataFolder({ ...process, home: homedir() }),
  name: '코벨라',
  internalName: APP_INTERNAL_NAME,
  version,
  packaged: RELEASE,
  standIns: line.standIns,
  storeKey: line.storeKey,
})
await start(shell, line, join(import.meta.dirname, 'page/index.html'))

function commandLine(): CommandLine {
  try {
    return readCommandLine(process.argv.slice(2), RELEASE)
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    return process.exit(2)
  }
}
