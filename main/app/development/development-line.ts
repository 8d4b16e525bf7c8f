import { closeSync, readFileSync, readSync } from 'node:fs'
import { resolve } from 'node:path'
import { type CommandLine, LOGIN_ARG, type StandIns } from '../command-line'

/*
 * A development run takes, beside `--launched-at-login`:
 *
 *   --data-folder=<folder>        where all files go, the instance lock among them; else the ordinary folder
 *   --stand-ins=<JSON file>       outside services played on this machine (`StandIns`), with no way to others
 *   --real-pace                   asks the stand-ins no faster than the real marketplaces
 *   --key-store-fd=<number>       an inherited pipe with 32 bytes, the key in place of the system's key store
 *   --as-installed                the automation lease follows the rules of an installed copy
 *   --update-keys=<keys>          updates itself from the release feed when one of these has signed it
 *   --remote-control-fd=<number>  an inherited two-way pipe for the remote control (see remote-control.ts)
 */

const KEY_BYTES = 32

/** Throws with a message for the developer when the arguments make no sense. */
export function developmentLine(args: readonly string[]): CommandLine {
  const line: CommandLine = { launchedAtLogin: false, asInstalled: false }
  let realPace = false
  for (const argument of args) {
    const [name, ...rest] = argument.split('=')
    const value = rest.join('=')
    if (argument === LOGIN_ARG) continue
    if (argument === '--as-installed') line.asInstalled = true
    else if (argument === '--real-pace') realPace = true
    else if (name === '--data-folder' && value !== '') line.dataFolder = resolve(value)
    else if (name === '--stand-ins' && value !== '') line.standIns = readStandIns(value)
    else if (name === '--key-store-fd') line.storeKey = readKey(inheritedPipe(argument, value))
    else if (name === '--update-keys') line.updateKeys = value.split(',')
    else if (name === '--remote-control-fd') line.remoteControlFd = inheritedPipe(argument, value)
    else throw new Error(`Unknown argument: ${argument}`)
  }
  if (line.standIns === undefined) return line
  return { ...line, quickPace: !realPace, madeUpForm: true }
}

function inheritedPipe(argument: string, value: string): number {
  const descriptor = Number(value)
  if (!Number.isInteger(descriptor) || descriptor < 3) throw new Error(`No inherited pipe: ${argument}`)
  return descriptor
}

function readKey(descriptor: number): Uint8Array {
  const key = new Uint8Array(KEY_BYTES)
  let length = 0
  while (length < KEY_BYTES) {
    const read = readSync(descriptor, key, length, KEY_BYTES - length, null)
    if (read === 0) throw new Error(`The key for the key store has ${length} bytes, not ${KEY_BYTES}.`)
    length += read
  }
  closeSync(descriptor)
  return key
}

const HOST = /^(\*\.)?[a-z0-9-]+(\.[a-z0-9-]+)+$/
const SHA_256 = /^[A-Za-z0-9+/]{43}=$/

function readStandIns(file: string): StandIns {
  const { port, hosts, certificateHash, certificate } = JSON.parse(readFileSync(file, 'utf8')) ?? {}
  const sound =
    Number.isInteger(port) &&
    port > 0 &&
    port < 65_536 &&
    Array.isArray(hosts) &&
    // They become part of the browser's command line, where other characters could add rules.
    hosts.every((host) => typeof host === 'string' && HOST.test(host)) &&
    typeof certificateHash === 'string' &&
    SHA_256.test(certificateHash) &&
    typeof certificate === 'string'
  if (!sound) throw new Error(`${file} does not describe stand-ins on this machine.`)
  return { port, hosts, certificateHash, certificate }
}
