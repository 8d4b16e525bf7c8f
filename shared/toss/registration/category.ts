import { groupBy } from '../../base/lists'
import type { PreparedProduct } from '../../products/prepared-product'
import { type CategoryTables, SEPARATOR, shippedTables, type TossLeaf } from './category-tables'
import { sourcePathOf } from './payload'
import { scoreToken } from './sibling-score'
import { reduced, SimilarTexts } from './similarity'

/** A sibling must have this much for it, and so much more than the leaf itself. */
const MIN_EVIDENCE = 3
const MIN_MARGIN = 2
const CANDIDATES_PER_QUERY = 20

interface TossCategoryResolution {
  categoryId: number
  /** `approved`: the product has it from Toss. */
  source: 'approved' | 'st11override' | 'st11map' | 'naver-map' | 'path'
  /** The path of the product's category at the other marketplace. */
  sourcePath?: string
}

type Product = Pick<PreparedProduct, 'title' | 'naver' | 'st11' | 'toss'>

export type CategoryRules = ReturnType<typeof categoryRules>

let shipped: CategoryRules | undefined
/** The rules with the tables that come with the application. */
export const tossCategories = (): CategoryRules => (shipped ??= categoryRules(shippedTables()))

export const wordsIn = (text = ''): string[] =>
  text.split(/[^0-9A-Za-z가-힣]+/).filter((word) => word.length >= 2)

const parentOf = ({ path }: TossLeaf) => path.slice(0, Math.max(0, path.lastIndexOf(SEPARATOR)))

/** Finds the leaf of Toss for a product that was prepared for other marketplaces. */
export function categoryRules({ leaves, naver, eleven, elevenOverrides }: CategoryTables) {
  const byId = new Map(leaves.map((leaf) => [leaf.id, leaf]))
  const byParent = groupBy(leaves, parentOf)
  const searchable = leaves.map(({ name, path }) => ({ name: reduced(name), path: reduced(path) }))
  const paths = new SimilarTexts(leaves.map(({ path }) => path))
  const names = new SimilarTexts(leaves.map(({ name }) => name))

  const leafPath = (id: number): string | undefined => byId.get(id)?.path

  /** The leaf among those with the same parent. */
  const siblingLeaves = (id: number): readonly TossLeaf[] => {
    const leaf = byId.get(id)
    return leaf ? (byParent.get(parentOf(leaf)) ?? []) : []
  }

  /** Returns the sibling of which the title clearly speaks, or the leaf itself. */
  const refineLeafByTitle = (id: number, title: string): number => {
    const siblings = siblingLeaves(id)
    const text = title.toLowerCase().replaceAll(/\s/g, '')
    if (siblings.length < 2 || text === '') return id
    const tokens = siblings.map(({ name }) => new Set(wordsIn(name)))
    const tells = (token: string) => !tokens.every((others) => others.has(token))
    const scores = tokens.map((own) =>
      [...own].filter(tells).reduce((sum, token) => sum + scoreToken(token, text), 0),
    )
    const ownScore = scores[siblings.findIndex((leaf) => leaf.id === id)] ?? 0
    const best = Math.max(...scores)
    const winners = siblings.filter((leaf, index) => leaf.id !== id && scores[index] === best)
    const [winner, another] = winners
    const isClear = another === undefined && best >= MIN_EVIDENCE && best - ownScore >= MIN_MARGIN
    return winner !== undefined && isClear ? winner.id : id
  }

  const resolveByPath = (sourcePath: string, title: string): number | undefined => {
    const pathScores = paths.to(sourcePath)
    const tailScores = names.to(sourcePath.slice(sourcePath.lastIndexOf('>') + 1))
    const titleScores = names.to(title)
    let best: { id: number; score: number; isTied: boolean } | undefined
    for (const [index, { id }] of leaves.entries()) {
      const [path = 0, tail = 0, own = 0] = [pathScores[index], tailScores[index], titleScores[index]]
      if (path < 0.45 || (tail < 0.4 && path < 0.8)) continue
      const score = 0.65 * path + 0.25 * tail + 0.1 * own
      const lead = best === undefined ? Number.POSITIVE_INFINITY : score - best.score
      if (lead > 1e-9) best = { id, score, isTied: false }
      else if (best && lead >= -1e-9) best.isTied = true
    }
    return best === undefined || best.isTied || best.score < 0.5 ? undefined : best.id
  }

  /** Undefined when nothing certain is known. Then Toss itself proposes a category. */
  const resolveTossCategory = (product: Product): TossCategoryResolution | undefined => {
    const sourcePath = sourcePathOf(product)
    const { title, toss, st11 } = product
    const found = (
      categoryId: number | undefined,
      source: TossCategoryResolution['source'],
    ): TossCategoryResolution[] =>
      categoryId === undefined
        ? []
        : [{ categoryId: refineLeafByTitle(categoryId, title), source, ...(sourcePath && { sourcePath }) }]
    const approved = Number(toss?.category.id)
    if (Number.isFinite(approved) && approved > 0) {
      return { categoryId: approved, source: 'approved', ...(sourcePath && { sourcePath }) }
    }
    const elevenId = st11?.category.id ?? ''
    const [known] = [
      ...found(elevenOverrides.get(elevenId), 'st11override'),
      ...found(eleven.get(elevenId), 'st11map'),
      ...found(naver.get(product.naver.category.id), 'naver-map'),
    ]
    if (known !== undefined || !sourcePath?.trim()) return known
    return found(resolveByPath(sourcePath, title), 'path')[0]
  }

  /** The leaves that share most words with a text. */
  const retrieve = (text: string | undefined): TossLeaf[] => {
    const words = [...new Set(wordsIn(text).map(reduced))]
    const score = ({ name, path }: (typeof searchable)[number]) =>
      words.reduce((sum, word) => sum + (path.includes(word) ? (name.includes(word) ? 2 : 1) : 0), 0)
    return leaves
      .map((leaf, index) => ({ leaf, score: score(searchable[index] ?? { name: '', path: '' }) }))
      .filter((found) => found.score > 0)
      .toSorted((a, b) => b.score - a.score)
      .slice(0, CANDIDATES_PER_QUERY)
      .map(({ leaf }) => leaf)
  }

  /** The leaves among which somebody could choose for a product that now has this one. */
  const buildCandidates = (id: number, title: string, sourcePath?: string): TossLeaf[] => {
    const own = byId.get(id)
    const all = [...siblingLeaves(id), ...retrieve(title), ...retrieve(sourcePath), ...(own ? [own] : [])]
    return [...new Map(all.map((leaf) => [leaf.id, leaf])).values()]
  }

  return { leafPath, siblingLeaves, refineLeafByTitle, resolveTossCategory, buildCandidates }
}
