import { z } from 'zod'
import { readOnly, type Tool, tool } from '../tool-kit'
import { findHelpTopic, HELP_TOPICS, searchHelp } from './help-pack'

const topicIndex = () => HELP_TOPICS.map(({ id, title }) => ({ id, title }))

/** The manual of the application. */
export const helpTools: Tool[] = [
  tool({
    name: 'search_help',
    description:
      '앱 사용법(예: 설정을 어디서 바꾸는지, 자동 발주를 어떻게 켜는지, 카카오톡 알림을 어떻게 받는지)을 도움말에서 찾습니다. 맞는 주제를 점수순으로 5개까지 id, 제목, 발췌로 줍니다. 답하기 전에 get_help 로 그 주제를 읽고, 백틱 안의 메뉴·버튼 이름을 그대로 쓰세요. 도움말에 없는 것은 짐작하지 말고 모른다고 하세요.',
    hints: readOnly,
    arguments: {
      query: z.string().trim().min(1).max(200).describe('사용자의 질문이나 핵심 낱말(한국어)'),
    },
    signedOut: 'answers',
    run({ query }) {
      const hits = searchHelp(query)
      if (hits.length > 0) {
        return { results: hits.map(({ id, title, snippet }) => ({ id, title, snippet })) }
      }
      return {
        results: [],
        note: '일치하는 주제가 없습니다. 아래 목록에서 고르거나 다른 낱말로 다시 찾으세요.',
        topics: topicIndex(),
      }
    },
  }),
  tool({
    name: 'get_help',
    description:
      'search_help 로 찾은 주제를 읽습니다. body 는 쉬운 설명이고, detail 은 앱이 실제로 어떻게 움직이는지(기본값, 범위, 기간, 조건, 계산 기준)입니다. 이 둘만 보고 답하고, 메뉴와 버튼 이름은 본문에 있는 그대로 쓰세요.',
    hints: readOnly,
    arguments: { topicId: z.string().trim().min(1).max(64).describe('search_help 가 준 id') },
    signedOut: 'answers',
    run({ topicId }) {
      const topic = findHelpTopic(topicId)
      if (topic === undefined) {
        throw new Error(JSON.stringify({ error: `없는 주제입니다: ${topicId}`, topics: topicIndex() }))
      }
      const { id, title, body, detail } = topic
      return { id, title, body, detail }
    },
  }),
]
