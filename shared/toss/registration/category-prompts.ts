import type { CategoryRules } from './category'
import type { TossLeaf } from './category-tables'

/* Questions about categories to the language model, which may only choose among the candidates. */

interface TossCategoryPrompt {
  prompt: string
  candidates: readonly TossLeaf[]
}

interface Asked {
  categoryId: number
  title: string
  sourcePath?: string
}

const linesOf = (candidates: readonly TossLeaf[]) =>
  ['[후보 카테고리]', ...candidates.map(({ id, path }) => `${id}=${path}`)].join('\n')

/** Asks whether the product fits its category. Undefined when there is nothing to choose from. */
export function buildVerifyPrompt(
  rules: CategoryRules,
  { categoryId, title, sourcePath }: Asked,
): TossCategoryPrompt | undefined {
  const candidates = rules.buildCandidates(categoryId, title, sourcePath)
  if (title.trim() === '' || candidates.length < 2) return undefined
  const prompt = `상품명: ${title}
현재 카테고리: ${rules.leafPath(categoryId) ?? categoryId}
후보 가운데 이 상품에 가장 맞는 카테고리의 id 숫자만 출력하세요. 현재 카테고리가 맞으면 현재 id 를 그대로 출력하세요.
실제 상품의 품목과 카테고리의 품목이 같아야 합니다. 후보에 없는 값은 출력할 수 없습니다.
${linesOf(candidates)}`
  return { prompt, candidates }
}

/** Asks for another category than the one that Toss has refused. `more`: candidates that our tables may not have. */
export function buildReclassifyPrompt(
  rules: CategoryRules,
  { categoryId, title, sourcePath }: Asked,
  more: readonly TossLeaf[] = [],
): TossCategoryPrompt | undefined {
  const all = [...rules.buildCandidates(categoryId, title, sourcePath), ...more]
  const candidates = [...new Map(all.map((leaf) => [leaf.id, leaf])).values()].filter(
    ({ id }) => id !== categoryId,
  )
  if (title.trim() === '' || candidates.length === 0) return undefined
  const prompt = `상품명: ${title}
현재 카테고리: ${rules.leafPath(categoryId) ?? categoryId}
이 카테고리는 토스 검수에서 반려되었습니다. 후보 가운데 이 상품에 가장 맞는 카테고리의 id 숫자만 출력하세요.
실제 상품의 품목과 카테고리의 품목이 같아야 합니다. 맞는 후보가 없으면 NONE 을 출력하세요. 후보에 없는 값은 출력할 수 없습니다.
${linesOf(candidates)}`
  return { prompt, candidates }
}

function chosenIn(answer: string, { candidates }: TossCategoryPrompt): number | undefined {
  const id = Number(/\b\d{4,6}\b/.exec(answer)?.[0])
  return candidates.some((leaf) => leaf.id === id) ? id : undefined
}

/** Returns the category that the answer names, or the one that was asked about. */
export function pickVerifiedLeaf(
  rules: CategoryRules,
  answer: string,
  { categoryId, title, ...asked }: Asked & TossCategoryPrompt,
): number {
  const id = chosenIn(answer, asked)
  return id === undefined ? categoryId : rules.refineLeafByTitle(id, title)
}

/** Undefined when no candidate fits. */
export function pickReclassifiedLeaf(
  rules: CategoryRules,
  answer: string,
  { categoryId, title, ...asked }: Asked & TossCategoryPrompt,
): number | undefined {
  const id = /\bnone\b/i.test(answer) ? undefined : chosenIn(answer, asked)
  if (id === undefined) return undefined
  const refined = rules.refineLeafByTitle(id, title)
  return refined === categoryId ? id : refined
}
