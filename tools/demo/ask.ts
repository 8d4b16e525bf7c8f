import type { Application } from '../application'

interface Answer<Data> {
  ok: boolean
  data?: Data
  error?: { message: string }
}

/** Makes a call as the page does, and returns its data. */
export async function ask<Data>(application: Application, call: string): Promise<Data> {
  const { data, error } = await application.page<Answer<Data>>(`kovela.${call}`)
  if (error !== undefined) throw new Error(`${call}: ${error.message}`)
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the caller knows what the call returns
  return data as Data
}

/** Waits until this is true; `what` names it in the error otherwise. */
export async function until(holds: () => Promise<boolean>, what: string, milliseconds = 10_000) {
  const end = performance.now() + milliseconds
  // oxlint-disable-next-line no-await-in-loop -- it polls
  while (!(await holds())) {
    if (performance.now() > end) throw new Error(`Not within ${milliseconds / 1000} seconds: ${what}`)
    // oxlint-disable-next-line no-await-in-loop
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}
