import { type ChildProcess, spawn } from 'node:child_process'
import { connect } from 'node:net'
import { Readable } from 'node:stream'

export interface VirtualDisplay {
  name: string
  end(): void
}

/** Linux without a desktop (a server, a test machine) needs a display in memory for the windows. */
export function needsVirtualDisplay(): boolean {
  return process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
}

export async function startVirtualDisplay(): Promise<VirtualDisplay> {
  // `-terminate` ends it with its last client. Without it the display would outlive the browser when we are killed.
  const child = spawn(
    'Xvfb',
    ['-displayfd', '3', '-terminate', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'], detached: true },
  )
  try {
    const number = await displayNumber(child)
    keepCompany(number)
    child.unref()
    return { name: `:${number}`, end: () => void child.kill() }
  } catch (error) {
    child.kill('SIGKILL')
    throw error
  }
}

/**
 * Connects a first client. `-terminate` only takes effect after one: if we were killed before the browser connects,
 * the display would run for ever.
 */
function keepCompany(number: string): void {
  const client = connect(`/tmp/.X11-unix/X${number}`)
  client.on('error', () => {})
  // The connection request of an X11 client: byte order, protocol version 11, no password.
  client.write(Uint8Array.of(0x6c, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 0))
  client.resume().unref()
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
