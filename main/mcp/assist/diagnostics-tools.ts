/*
 * Gives agents two tools for questions about trouble. One reads the present state of the
 * application and hands it to the view builder; the other looks up fixed guides by code, failure
 * class or topic, and so can answer without a sign-in. A lookup that finds nothing still returns
 * something to go on with: the class guides or the index of topics.
 */
import { z } from 'zod'
import { FAILURE_CLASSES } from '../../../shared/base/failure-class'
import { centerRead, readOnly, type Tool, tool } from '../tool-kit'
import { buildDiagnosticsView, guideView } from './diagnostics-view'
import { CLASS_GUIDES } from './guides/class-guides'
import { GUIDE_TOPICS } from './guides/topics'
import { CODE_GUIDES, findTopics, WHO_LABELS } from './troubleshooting'

/** Answers to "why does it not work", from what the application has written down. */
export const diagnosticsTools: Tool[] = [
  tool({
    name: 'get_diagnostics',
    description:
      '오류나 문제를 묻는 말(예: 자동 발주가 왜 안 돼, 멈춤이 떴어, 로그인이 자꾸 풀려)에 답하기 전에 먼저 부르세요. ' +
      '오류 신고에 함께 실리는 진단 자료(고객 정보는 지워짐)를 그대로 읽어 멈춘 기능과 까닭, 앱 상태 화면의 말로 쓴 기능별 상태, 스토어마다 남은 설정, 앱 버전·업데이트·설정 요약, 코드별 요약(codes), 최근 중요 기록(entries, 최신순 60건까지)을 줍니다. ' +
      '코드마다 뜻과 who(user: 사용자가 해결, kovela: 코벨라가 봐야 하니 오류 신고, wait: 일시 문제), 사용자가 할 일(steps, 실제 화면·버튼 이름), 신고할 때(report)가 붙습니다. ' +
      '사용자가 할 수 있는 일과 코벨라가 봐야 하는 일을 나누어 답하고, 추정은 추정이라고 말하세요.',
    hints: centerRead,
    arguments: {},
    failure: '앱 진단 자료를 읽지 못했습니다.',
    run: (_given, { source }) => buildDiagnosticsView(source),
  }),
  tool({
    name: 'get_troubleshooting_guide',
    description:
      '진단 코드(예: OC_ACCESS_DENIED, CONTRACT_CHANGED)나 실패 분류(drift, upstream, network, auth, business, unknown)의 뜻과 해결 방법, 또는 주제(예: 로그인 풀림, 자동 발주, 오류 신고)의 안내를 줍니다. ' +
      '둘 다 없으면 목록(주제 id 와 코드)을 줍니다. who·steps·report 를 바꾸지 말고 그대로 안내하세요.',
    hints: readOnly,
    arguments: {
      code: z.string().max(80).optional().describe('진단 코드 또는 실패 분류'),
      topic: z.string().max(200).optional().describe('주제 id 또는 질문 키워드'),
    },
    signedOut: 'answers',
    run: buildTroubleshootingView,
  }),
]

/** Looks up the guide of a code, of a topic or of both. Without either it lists them. */
function buildTroubleshootingView(asked: { code?: string; topic?: string }) {
  // Blank text counts as not given: ' ' is trimmed to '', which is as falsy below as undefined.
  const [code, topic] = [asked.code?.trim(), asked.topic?.trim()]
  if (!code && !topic) {
    return {
      whoLegend: WHO_LABELS,
      topics: topicIndex(),
      classes: FAILURE_CLASSES.map((cls) => ({ cls, ...briefly(CLASS_GUIDES[cls]) })),
      codes: Array.from(CODE_GUIDES, ([name, guide]) => ({ code: name, ...briefly(guide) })),
    }
  }
  // A part that was not asked for adds no key, since spreading undefined or '' adds nothing.
  return {
    whoLegend: WHO_LABELS,
    ...(code && { code: codeGuide(code) }),
    ...(topic && { topics: topicGuides(topic) }),
  }
}

/**
 * Leaves out meaning and steps, which keeps the full lists short; an agent asks again for the one
 * it needs.
 */
const briefly = ({ title, who }: { title: string; who: string }) => ({ title, who })
const topicIndex = () => GUIDE_TOPICS.map(({ id, title }) => ({ id, title }))

/**
 * Codes are compared in upper case and classes in lower case, so 'Auth' is tried as the code AUTH
 * and then as the class auth. A code's own guide wins over a class.
 */
function codeGuide(asked: string) {
  const code = asked.toUpperCase()
  const guide = CODE_GUIDES.get(code)
  if (guide) return { code, ...guideView(guide) }
  const classes = FAILURE_CLASSES.map((cls) => ({ cls, ...guideView(CLASS_GUIDES[cls]) }))
  return (
    classes.find(({ cls }) => cls === asked.toLowerCase()) ?? {
      code,
      found: false,
      note: '이 코드의 안내는 없습니다. 진단 기록의 분류(cls) 안내를 보세요.',
      classes,
    }
  )
}

/**
 * Returns an array of at most three guides on success, but a single object with found: false and
 * the index otherwise.
 */
function topicGuides(asked: string) {
  const found = findTopics(asked).slice(0, 3)
  if (found.length > 0) return found.map((topic) => ({ id: topic.id, ...guideView(topic) }))
  return {
    found: false,
    note: '맞는 주제가 없습니다. 아래 목록에서 id 로 다시 찾으세요.',
    index: topicIndex(),
  }
}
