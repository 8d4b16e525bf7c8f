import { extractSpecsLocal } from '../extract-specs-local'
import { SYSTEM_SPECS, SYSTEM_SPECS_NO_CAPACITY } from '../prompts'
import { type LlmCaller, type StepOptions, stringArray } from '../types'

/** Something like KX-210B, for which there is no local rule. */
const MODEL_CANDIDATE = /(?<![A-Za-z0-9])(?=[A-Za-z0-9-]{4})[A-Za-z0-9]*[A-Za-z][A-Za-z0-9]*-?\d/

/** Without blanks, except between two numbers. */
const flat = (text: string) =>
  text
    .replaceAll(/\s+/g, ' ')
    .replaceAll(/(?<!\d) | (?!\d)/g, '')
    .toLowerCase()

/** Whether the title has it with whole numbers: 50cm is no part of 150cm, nor KX-210 of KX-2100. */
function isWritten(title: string, spec: string): boolean {
  for (let at = title.indexOf(spec); at !== -1; at = title.indexOf(spec, at + 1)) {
    const isCutOff = /^\d/.test(spec) && /\d[.,/]?$/.test(title.slice(0, at))
    const isCutShort = /\d$/.test(spec) && /^[.,/]?\d/.test(title.slice(at + spec.length))
    if (!isCutOff && !isCutShort) return true
  }
  return false
}

/** Finds the sizes, amounts, counts and model numbers of a title. The model is asked only where local rules are weak. */
export async function extractSpecs(
  llmCaller: LlmCaller,
  title: string,
  options: StepOptions = {},
): Promise<{ specs: string[] }> {
  if (!/\d/.test(title)) return { specs: [] }
  const ask = async (systemPrompt: string) => {
    const { specs } = await llmCaller({ systemPrompt, userContent: `상품명: "${title}"` })
    return stringArray(specs)
  }
  const { systemPromptOverride, excludeCapacity } = options
  if (systemPromptOverride !== undefined || excludeCapacity) {
    return { specs: await ask(systemPromptOverride ?? SYSTEM_SPECS_NO_CAPACITY) }
  }
  const local = extractSpecsLocal(title)
  if (local.length > 0 && !MODEL_CANDIDATE.test(title)) return { specs: local }
  // The local result stands when the model fails. Whoever passes `llmCaller` learns of outages there.
  const answered = await ask(SYSTEM_SPECS).catch(() => [])
  const specs = new Map(local.map((spec) => [flat(spec), spec]))
  const flatTitle = flat(title)
  for (const spec of answered) {
    const known = flat(spec)
    if (known !== '' && isWritten(flatTitle, known) && !specs.has(known)) specs.set(known, spec)
  }
  return { specs: [...specs.values()] }
}
