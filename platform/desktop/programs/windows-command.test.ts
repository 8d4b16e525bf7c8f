/*
 * Gives `windowsCommand` the text of a script and a made-up computer, so the Windows rules can be
 * checked on any system.
 */
import { expect, test } from 'vitest'
import { windowsCommand } from './windows-command'

const FOLDER = 'C:\\Users\\김 판매\\npm'
const SCRIPT = `@ECHO off
IF EXIST "%dp0%\\node.exe" (SET "_prog=%dp0%\\node.exe") ELSE (SET "_prog=node")
"%_prog%"  "%dp0%\\node_modules\\tool\\cli.js" %*`

// The first two rows differ in whether `node.exe` lies beside the script; if not, the one on the
// search path is taken. A `.ps1` file or an unquoted name gives no command.
test.each<[script: string | undefined, has: string[], command: string[] | undefined]>([
  [SCRIPT, [`${FOLDER}\\node.exe`], [`${FOLDER}\\node.exe`, `${FOLDER}\\node_modules\\tool\\cli.js`]],
  [SCRIPT, [], ['D:\\node\\node.exe', `${FOLDER}\\node_modules\\tool\\cli.js`]],
  ['@"%~DP0..\\tool\\bin\\tool.EXE" %*', [], ['C:\\Users\\김 판매\\tool\\bin\\tool.EXE']],
  ['@"%~dp0\\tool.ps1" %*', [], undefined],
  ['@tool %*', [], undefined],
  [undefined, [], undefined],
])('a script for the command interpreter gives way to what it starts: %j', (script, has, command) => {
  const computer = {
    read() {
      if (script === undefined) throw new Error('ENOENT')
      return script
    },
    isProgram: (file: string) => has.includes(file),
    onSearchPath: (name: string) => `D:\\node\\${name}`,
  }
  // The empty, quoted and `%PATH%` arguments must come through unchanged.
  const start = () => windowsCommand(`${FOLDER}\\tool.CMD`, ['', 'a "b" %PATH%'], computer).flat()
  if (command === undefined) expect(start).toThrow(expect.objectContaining({ code: 'NO_PROGRAM' }))
  else expect(start()).toEqual([...command, '', 'a "b" %PATH%'])
})
