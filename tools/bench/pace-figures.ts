/*
 * Runs the pace benchmark in a separate Node process and reads its output as one JSON figure per
 * line. A failing process or any other output makes the figures reject.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Figure, FigureGroup } from './figure'

const run = promisify(execFile)

/** At the marketplaces' real pace, but in simulated time. */
async function simulated(shop: string): Promise<Figure[]> {
  const { stdout } = await run(process.execPath, [join(import.meta.dirname, 'pace.js'), shop])
  return stdout
    .trim()
    .split('\n')
    .map((line): Figure => JSON.parse(line))
}

export const paceFigures: FigureGroup = {
  pace: () => simulated('busy'),
  paceOfTheBusiest: () => simulated('busiest'),
}
