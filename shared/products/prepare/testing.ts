import type { LlmCaller, LlmRequest } from './types'

/** A language model that gives the answers in turn. An error is thrown. */
export function model(...answers: unknown[]): { ask: LlmCaller; requests: LlmRequest[] } {
  const requests: LlmRequest[] = []
  const ask: LlmCaller = async (request) => {
    requests.push(request)
    if (answers.length === 0) throw new Error('The model was not to be asked.')
    const answer = answers.shift()
    if (answer instanceof Error) throw answer
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- models answer anything
    return answer as Record<string, unknown>
  }
  return { ask, requests }
}
