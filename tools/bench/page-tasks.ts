import type { Page } from 'puppeteer-core'

interface TraceEvent {
  name: string
  /** Of the thread's own work, in microseconds: a busy machine makes a task longer, but not this. */
  tdur?: number
  pid: number
  tid: number
}

/** The longest task of the page's main thread while this work is done, in milliseconds. */
export async function longestTask(page: Page, work: () => Promise<unknown>): Promise<number> {
  const settle = (milliseconds: number) =>
    page.evaluate(`new Promise((resolve) => setTimeout(resolve, ${milliseconds}))`)
  await settle(500)
  await page.tracing.start({ categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] })
  await work()
  await settle(200)
  const trace = await page.tracing.stop()
  if (trace === undefined) throw new Error('There is no trace')
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(new TextDecoder().decode(trace))
  const call = traceEvents.find(({ name }) => name === 'FunctionCall')
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => name === 'RunTask' && pid === call?.pid && tid === call.tid,
  )
  if (tasks.length === 0) throw new Error('The trace has no tasks')
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1000
}
