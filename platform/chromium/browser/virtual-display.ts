import { type ChildProcess, spawn } from 'node:child_process'
import { connect } from 'node:net'
import { Readable } from 'node:stream'

export interface VirtualDisplay {
  name: string
  end(): void
}

/** Where Linux shows no desktop (a server, a test machine) the windows stand on a display in memory. */
export function needsVirtualDisplay(): boolean {
  return process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
}

export async function startVirtualDisplay(): Promise<VirtualDisplay> {
  // `-terminate` ends it with its last client, so that it never outlives the browser, even when we are killed.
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

/** Without any client it would wait for a first one, for ever when we are killed before the browser has come. */
function keepCompany(number: string): void {
  const client = connect(`/tmp/.X11-unix/X${number}`)
  client.on('error', () => {})
  // What a client says first: the order of its bytes, version 11 of the protocol, and no password.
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
