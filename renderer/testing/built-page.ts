import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { buildPage } from '../../tools/build-page.mjs'

declare module 'vitest' {
  export interface ProvidedContext {
    /** The folder of the page that was built for this run. */
    builtPage: string
  }
}

/** Builds the page once for all tests of a run. */
export async function setup(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'kovela-page-'))
  await buildPage(folder)
  project.provide('builtPage', folder)
  project.onTestsRerun(() => buildPage(folder))
  return () => rm(folder, { recursive: true, force: true, maxRetries: 5 })
}
