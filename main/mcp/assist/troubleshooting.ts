import type { FailureClass } from '../../../shared/base/failure-class'
import { areaLabel, isMarket, manifests } from '../../../shared/diagnostics/capabilities'
import { AUTOMATION_LABELS } from '../../../shared/diagnostics/capability'
import { CLASS_GUIDES } from './guides/class-guides'
import { appCodes, ordinaryCodes, requestCodes } from './guides/codes-app'
import { changeCodes, connectionCodes, loginCodes, refusalCodes, settingCodes } from './guides/codes-centers'
import { automationCodes, productCodes } from './guides/codes-work'
import type { GuideWho, TroubleshootingGuide } from './guides/guide'
import { GUIDE_TOPICS, type GuideTopic } from './guides/topics'

export const WHO_LABELS: Readonly<Record<GuideWho, string>> = {
  user: '직접 해결할 수 있음',
  kovela: '코벨라 확인 필요 — 오류 신고 권장',
  wait: '일시 문제 — 잠시 기다렸다 다시 확인',
}

/** By the code of the log entry. Agents also see those entries of level `info` whose code stands here. */
export const CODE_GUIDES: ReadonlyMap<string, TroubleshootingGuide> = new Map(
  [
    changeCodes,
    connectionCodes,
    loginCodes,
    refusalCodes,
    settingCodes,
    productCodes,
    automationCodes,
    appCodes,
    requestCodes,
    ordinaryCodes,
  ].flatMap((guides) => Object.entries(guides)),
)

/** The guide for a log entry. That of its code says more than the class that was logged with it. */
export function guideFor({ code, cls = 'unknown' }: { code: string; cls?: FailureClass }) {
  const guide = CODE_GUIDES.get(code)
  return guide ? { ...guide, basis: 'code' as const } : { ...CLASS_GUIDES[cls], basis: 'class' as const }
}

const joined = (text: string) => text.toLowerCase().replaceAll(/\s/g, '')

/** The topics that fit a question, best first. The id of a topic finds that one alone. */
export function findTopics(query: string): GuideTopic[] {
  const wanted = joined(query)
  if (wanted === '') return []
  const named = GUIDE_TOPICS.find(({ id }) => id === query.trim())
  if (named) return [named]
  return GUIDE_TOPICS.map((topic) => {
    const words = [topic.title, ...topic.keywords].map(joined)
    const score = words.filter((word) => wanted.includes(word) || word.includes(wanted)).length
    return { topic, score }
  })
    .filter(({ score }) => score > 0)
    .toSorted((one, other) => other.score - one.score)
    .map(({ topic }) => topic)
}

const automationLabels: ReadonlyMap<string, string> = new Map(Object.entries(AUTOMATION_LABELS))

/** What stands still while this capability is paused. */
export function capabilityImpact(area: string, operation: string): { source: string; automations: string[] } {
  const needs = isMarket(area) ? Object.entries(manifests[area].automations) : []
  const stopped = needs.filter(([, needed]) => needed.includes(operation))
  return {
    source: areaLabel(area),
    automations: stopped.flatMap(([automation]) => automationLabels.get(automation) ?? []),
  }
}
