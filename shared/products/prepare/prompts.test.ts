/*
 * Keeps the system prompts in step with the answers that are expected from them. The output
 * section of each prompt must name exactly the keys in the table, in the same order, and the
 * medical rule must be there just where the table says so.
 */
import { expect, test } from 'vitest'
import * as prompts from './prompts'

/**
 * With the rule taken out, the rest are the prompts. Their names type the table, so a new prompt
 * without a row fails the type check.
 */
const { MEDICAL_RESTRICTION_RULE, ...systemPrompts } = prompts

/** What the steps read, and whether the prompt carries the rule on medical words. */
const answers: Record<keyof typeof systemPrompts, [keys: string[], medical: boolean]> = {
  SYSTEM_SPECS: [['specs'], false],
  SYSTEM_SPECS_NO_CAPACITY: [['specs'], false],
  SYSTEM_CORE: [['core'], true],
  SYSTEM_KEYWORDS: [['keywords'], true],
  SYSTEM_MODIFIERS: [['modifiers'], true],
  SYSTEM_SEASONAL: [['type', 'peakMonths', 'relevance', 'reason'], false],
  SYSTEM_UNIT_CAPACITY: [['totalCapacityValue'], false],
  SYSTEM_ATTRIBUTES: [['attributeValues', 'name', 'value'], false],
  SYSTEM_GENERALIZE_KEYWORD: [['generalizedKeyword'], false],
  SYSTEM_MANU_TAG_SELECT: [['selectedTags'], true],
  SYSTEM_NAVER_TAG_SELECT: [['selectedTags', 'text', 'code'], true],
  SYSTEM_NAVER_TAG_SCENARIOS: [['scenarios'], true],
  SYSTEM_NAVER_TAG_CURATE: [['selectedTags'], true],
}

test.each(Object.entries(systemPrompts))('%s asks for what its step reads', (name, prompt) => {
  const [keys, medical] = Object.entries(answers).find(([key]) => key === name)?.[1] ?? [[], false]
  // Keys quoted before the output heading do not count.
  const output = prompt.slice(prompt.indexOf('## 출력'))
  expect([...output.matchAll(/"(\w+)":/g)].map(([, key]) => key)).toEqual(keys)
  expect(prompt.includes(`${MEDICAL_RESTRICTION_RULE}\n\n## 출력`)).toBe(medical)
})
