import { numberFrom, withoutThousandsCommas } from '../number-text'
import { SYSTEM_UNIT_CAPACITY } from '../prompts'
import type { LlmCaller } from '../types'
import { extractUnitCapacityLocal } from '../unit-capacity-local'

/**
 * Finds how much one sale contains, in the display unit. Undefined when that is uncertain: no price per unit is better
 * than a wrong one.
 */
export async function extractUnitCapacity(
  llmCaller: LlmCaller,
  title: string,
  categoryName: string,
  displayUnit: string,
): Promise<{ totalCapacityValue: number } | undefined> {
  const { tcv, confident } = extractUnitCapacityLocal(title, displayUnit)
  const value = confident ? tcv : await askModel(llmCaller, title, categoryName, displayUnit)
  return value > 0 ? { totalCapacityValue: value } : undefined
}

async function askModel(
  llmCaller: LlmCaller,
  title: string,
  categoryName: string,
  displayUnit: string,
): Promise<number> {
  const userContent = `상품명: "${title}"\n카테고리: ${categoryName}\n표시단위: ${displayUnit}`
  try {
    const { totalCapacityValue } = await llmCaller({ systemPrompt: SYSTEM_UNIT_CAPACITY, userContent })
    const value = numberFrom(totalCapacityValue)
    return value <= highestCredible(title) ? Math.round(value) : 0
  } catch {
    return 0
  }
}

/** Above it the model has most likely answered in another unit. */
function highestCredible(title: string): number {
  const numbers = withoutThousandsCommas(title).match(/\d+(?:\.\d+)?/g) ?? []
  return Math.max(100_000, ...numbers.map((number) => 10_000 * Number(number)))
}
