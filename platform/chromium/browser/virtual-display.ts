import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { Readable } from 'node:stream'

interface VirtualDisplay {
  /** What programs need to know to show their windows there. */
  environment: { DISPLAY: string; XAUTHORITY: string }
  end(): void
}

const KIND = 'MIT-MAGIC-COOKIE-1'

/** Linux without a desktop (a server, a test machine) needs a display in memory for the windows. */
export function needsVirtualDisplay(): boolean {
  return process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
}

/**
 * `folder` keeps its password. Without one every user of this computer could see our windows and type into them.
 */
export async function startVirtualDisplay(folder: string): Promise<VirtualDisplay> {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'display-password')
  const password = randomBytes(16)
  // A file that is there already would keep its own mode.
  rmSync(file, { force: true })
  writeFileSync(file, passwordFile(password), { mode: 0o600 })
  // `-terminate` ends it with its last client. Without it the display would outlive the browser when we are killed.
  const child = spawn(
    'Xvfb',
    ['-displayfd', '3', '-terminate', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp', '-auth', file],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'], detached: true },
  )
  try {
    const number = await displayNumber(child)
    keepCompany(number, password)
    child.unref()
    return { environment: { DISPLAY: `:${number}`, XAUTHORITY: file }, end: () => void child.kill() }
  } catch (error) {
    child.kill('SIGKILL')
    throw error
  }
}

/**
 * Connects a first client. `-terminate` only takes effect after one: if we were killed before the browser connects,
 * the display would run for ever.
 */
function keepCompany(number: string, password: Uint8Array): void {
  const client = connect(`/tmp/.X11-unix/X${number}`)
  client.on('error', () => {})
  // The connection request of an X11 client: byte order, protocol version 11, lengths, and the two texts, each filled up
  // to a multiple of four bytes.
  client.write(Uint8Array.of(0x6c, 0, 11, 0, 0, 0, KIND.length, 0, password.length, 0, 0, 0))
  client.write(Buffer.concat([Buffer.from(KIND), Buffer.alloc(2), password]))
  client.resume().unref()
}

/** One entry for any computer and any display: two bytes for the family, then texts with their lengths. */
function passwordFile(password: Uint8Array): Uint8Array {
  const parts = [Buffer.alloc(0), Buffer.alloc(0), Buffer.from(KIND), password]
  return Buffer.concat([
    Uint8Array.of(0xff, 0xff),
    ...parts.flatMap((part) => [Uint8Array.of(0, part.length), part]),
  ])
}

function displayNumber(child: ChildProcess): Promise<string> {
  const numbers = child.stdio[3]
  return new Promise((resolve, reject) => {
    if (!(numbers instanceof Readable)) throw new Error('Xvfb could not be started.')
    let text = ''
    const timer = setTimeout(() => reject(new Error('Xvfb did not start in time.')), 10_000)
    const settle = (action: () => void) => {
      clearTimeout(timer)
      action()
    }
    numbers.on('data', (chunk: Buffer) => {
      text += chunk.toString('latin1')
      if (text.includes('\n')) settle(() => resolve(text.trim()))
    })
    child.once('error', (error) =>
      settle(() => reject(new Error('There is no display, and Xvfb is not installed.', { cause: error }))),
    )
    child.once('exit', () => settle(() => reject(new Error('Xvfb ended before it was ready.'))))
  })
}
