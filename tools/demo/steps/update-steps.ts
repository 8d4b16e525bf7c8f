/*
 * Starts a separate application that takes the offered release as an update, and waits until the
 * package has run. The order matters: the update must be ready before the restart, and the
 * application must have ended before the result is looked for.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { UpdateState } from '../../../shared/notices/update-state'
import { until } from '../../until'
import { ask } from '../ask'
import type { Step } from './step'

export const updateSteps: readonly Step[] = [
  {
    name: 'update-installed',
    async run({ launch, standIns }) {
      const { publicKey, release } = standIns.updates
      const updated = launch('updated', { arguments: ['--as-installed', `--update-keys=${publicKey}`] })
      await ask(updated, 'updates.check()')
      const isReady = async () => (await ask<UpdateState>(updated, 'updates.get()')).status === 'ready'
      await until(isReady, 'the new version is ready')
      // The application may end before it has answered.
      await ask(updated, 'updates.restart()').catch(() => {})
      await updated.ended
      const installed = join(updated.dataFolder, 'updates', `${release.file}.installed`)
      // A file that can't be read yet gives undefined instead of an error, so the wait can try
      // again.
      const form = () => {
        try {
          return readFileSync(installed, 'utf8')
        } catch {
          return undefined
        }
      }
      await until(form, 'the package runs after the end of the application')
      return `${release.version}, ${form()}`
    },
  },
]
