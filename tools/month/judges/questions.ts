import { HOUR } from '../../../shared/base/time'
import type { MarketArea } from '../../../shared/market/marketplace'
import type { World } from '../world'
import type { Finding } from './finding'

/** Whether buyers get one answer to each question, whoever gives it. */
export function* judgeQuestions({ shops, smartstore, toss }: World): Generator<Finding> {
  for (const { title, market, accountId } of shops) {
    if (market === 'smartstore') {
      for (const kind of ['product', 'customer'] as const) {
        for (const { id, answers } of smartstore.questions.of(accountId, kind, true)) {
          if (answers.length > 1) yield answeredTwice(title, String(id))
        }
        for (const { id } of smartstore.questions.of(accountId, kind, false))
          yield unanswered(title, String(id), market)
      }
    } else if (market === 'toss') {
      for (const { roomId, messages, isClosedSession } of toss.chats.of(accountId)) {
        const [first, second] = messages
          .slice(messages.findLastIndex(isOfBuyer) + 1)
          .filter(({ type }) => type === 'TEXT')
        if (second) yield answeredTwice(title, String(roomId))
        if (!first && !isClosedSession) yield unanswered(title, String(roomId), market)
      }
    }
  }
}

const isOfBuyer = ({ participantType }: { participantType?: string }) => participantType === 'USER'

/** The seller answers twice a day all that the application shows. */
const unanswered = (title: string, id: string, market: MarketArea): Finding => ({
  judge: 'questions',
  text: `${title}: the question ${id} has no answer`,
  patienceMs: 30 * HOUR,
  market,
  words: [id, 'inquiries:'],
})

const answeredTwice = (title: string, id: string): Finding => ({
  judge: 'questions',
  text: `${title}: the question ${id} was answered twice`,
  patienceMs: 0,
  words: [id],
})
