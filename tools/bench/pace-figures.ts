import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Figure, FigureGroup } from './figure'

const run = promisify(execFile)

export const paceFigures: FigureGroup = {
  /** At the marketplaces' real pace, but in simulated time. */
  async pace() {
    const { stdout } = await run(process.execPath, [join(import.meta.dirname, 'pace.js')])
    return stdout
      .trim()
      .split('\n')
      .map((line): Figure => JSON.parse(line))
  },
}
