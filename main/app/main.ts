import { join } from 'node:path'
import { createShell } from '../../platform/chromium'
import { reportStray } from '../base/errors'
import { APP_INTERNAL_NAME, ordinaryDataFolder } from './app-paths'
import { type CommandLine, installedLine } from './command-line'
import { dropOldCode, keepCompiledCode } from './compiled-code'
import { developmentLine } from './development/development-line'
import { start, StartError } from './start'

const line = commandLine()
const dataFolder = line.dataFolder ?? ordinaryDataFolder()
keepCompiledCode(dataFolder, VERSION)
const besideUs = (name: string) => join(import.meta.dirname, name)
const shell = createShell({
  icon: besideUs('assets/icon.png'),
  dataFolder,
  name: '코벨라',
  internalName: APP_INTERNAL_NAME,
  version: VERSION,
  language: 'ko',
  packaged: RELEASE,
  standIns: line.standIns,
  storeKey: line.storeKey,
})
// Without this, one unhandled rejection would end the application, and with it the collection of orders.
for (const failure of ['unhandledRejection', 'uncaughtException']) process.on(failure, reportStray)

const places = {
  page: besideUs('page/index.html'),
  assets: besideUs('assets'),
  bridge: besideUs('mcp-bridge.js'),
  dataFolder,
}
const started = start(shell, line, places).then(() => dropOldCode(dataFolder, VERSION))
started.catch(async (error) => {
  process.exitCode = 1
  let message = '코벨라를 시작하지 못했습니다. 잠시 후 다시 실행해 주세요.'
  if (error instanceof StartError) {
    ;({ message } = error)
    console.error(message)
  } else reportStray(error)
  await shell.dialogs.startFailure('코벨라', message)
  shell.app.quit()
})

function commandLine(): CommandLine {
  const args = process.argv.slice(2)
  try {
    return RELEASE ? installedLine(args) : developmentLine(args)
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    return process.exit(2)
  }
}
