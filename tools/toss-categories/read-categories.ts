import type { TossPage } from '../../main/toss/center/toss-page'
import { leavesNamed } from '../../main/toss/registration/category-choice'
import { categoryRules } from '../../shared/toss/registration/category'
import type { CategoryTables, TossLeaf } from '../../shared/toss/registration/category-tables'

/** A category of another marketplace. */
interface SourceCategory {
  id: string
  /** From the top down, joined by ">". */
  path: string
}

/** What was found so far. Thousands of searches take hours, so a later run goes on. */
export interface Found {
  asked: string[]
  leaves: TossLeaf[]
}

export const sourcesIn = (table: string): SourceCategory[] =>
  table.split('\n').flatMap((line) => {
    const [id = '', path = ''] = line.trim().split('\t')
    return id !== '' && path !== '' ? [{ id, path }] : []
  })

/** A category may have several names, such as "컵/잔". */
function namesIn(path: string): string[] {
  const last = path.split('>').at(-1) ?? ''
  return [last, ...last.split('/')].map((name) => name.trim()).filter(Boolean)
}

const SAVE_EVERY = 20

/** Searches Toss's categories by the names of these. `save` is called now and then. */
export async function searchLeaves(
  page: Pick<TossPage, 'call'>,
  sources: readonly SourceCategory[],
  found: Found,
  save: (found: Found) => void,
): Promise<Found> {
  const asked = new Set(found.asked)
  const leaves = new Map(found.leaves.map((leaf) => [leaf.id, leaf]))
  for (const word of new Set(sources.flatMap(({ path }) => namesIn(path)))) {
    if (asked.has(word)) continue
    for (const leaf of await leavesNamed(page, word)) leaves.set(leaf.id, leaf)
    asked.add(word)
    if (asked.size % SAVE_EVERY === 0) save({ asked: [...asked], leaves: [...leaves.values()] })
  }
  return { asked: [...asked], leaves: [...leaves.values()] }
}

/** The leaf of Toss for each category of which that is certain. What is known stays. */
export function matched(
  leaves: readonly TossLeaf[],
  sources: readonly SourceCategory[],
  known: ReadonlyMap<string, number>,
): Map<string, number> {
  const none = new Map<string, number>()
  const { resolveTossCategory } = categoryRules({ leaves, naver: none, eleven: none, elevenOverrides: none })
  const found = sources.flatMap(({ id, path }) => {
    const category = { id: '', fullName: path }
    const leaf = resolveTossCategory({ title: path.split('>').at(-1) ?? '', naver: { category } })
    return leaf ? [[id, leaf.categoryId] as const] : []
  })
  return new Map([...found, ...known])
}

const rowsOf = (pairs: ReadonlyMap<string, number>) =>
  [...pairs]
    .toSorted(([a], [b]) => Number(a) - Number(b))
    .map(([from, to]) => `${from} ${to}`)
    .join('\n')

/** As it stands between backticks. A name that came from outside must not become code of ours. */
const quoted = (text: string) => text.replace(/[\\`$]/g, (sign) => `\\x${sign.charCodeAt(0).toString(16)}`)

/** The module that ships with the application. */
export const moduleOf = (source: string, { leaves, naver, eleven }: CategoryTables): string => {
  const texts = {
    TOSS_LEAVES: leaves
      .toSorted((a, b) => a.id - b.id)
      .map(({ id, path }) => `${id} ${path}`)
      .join('\n'),
    NAVER_TOSS_CATEGORY_MAP: rowsOf(naver),
    ELEVEN_TOSS_CATEGORY_MAP: rowsOf(eleven),
  }
  return Object.entries(texts).reduce(
    (text, [name, rows]) =>
      text.replace(new RegExp(`(${name} = )\`[^\`]*\``), (_, start: string) => `${start}\`${quoted(rows)}\``),
    source,
  )
}
