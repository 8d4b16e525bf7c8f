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
