import { ANSWERED_ELSEWHERE } from '../../../shared/inquiries/answer-text'
import type { InquiriesSnapshot } from '../../../shared/inquiries/inquiry-record'
import { stores } from '../../../stand-ins/seed'
import { PATIENCE_MS, until } from '../../until'
import { ask } from '../ask'
import { openPage, press, sees } from '../page-actions'
import type { Demo, Step } from './step'

/** Both belong to the account that an earlier step has logged in. */
const [living, camping] = stores
/**
 * Holds a line break and single quotes. It goes into scripts through JSON.stringify, which escapes
 * the break; pasted in raw, it would cut the string literal short.
 */
const ANSWER = "안녕하세요, 고객님.\n'내일' 출발합니다."

const snapshotOf = ({ application }: Demo) => ask<InquiriesSnapshot>(application, 'inquiries.get()')

/** Asks for a collection as the page does. It ends only after the order collection that may be under way. */
async function collect(demo: Demo) {
  // Read before the button is pressed, since a quick collection could otherwise be over before
  // there is a time to compare with.
  const before = (await snapshotOf(demo)).collectedAt
  await press(demo.application, '↻지금 수집')
  const ended = async () => {
    const { running, collectedAt } = await snapshotOf(demo)
    // Not running is also true before the collection has begun, so the time must have changed as
    // well.
    return !running && collectedAt !== before
  }
  await until(ended, 'the inquiries are collected', 2 * PATIENCE_MS)
  return snapshotOf(demo)
}

/**
 * Puts both kinds of question into one list, as the application's inquiries are counted without
 * regard to kind.
 */
const questionsOf = ({ standIns }: Demo, accountId: string, answered: boolean) =>
  (['product', 'customer'] as const).flatMap((kind) =>
    standIns.smartstore.questions.of(accountId, kind, answered),
  )

export const inquirySteps: readonly Step[] = [
  {
    name: 'inquiries-collected',
    async run(demo) {
      await openPage(demo.application, '문의관리')
      const { inquiries, stores: rows } = await collect(demo)
      for (const { storeId, naverAccountId } of [living, camping]) {
        // Compared store by store, so that too many in one cannot hide too few in the other. The
        // store's state and message go into the error to tell why.
        const found = inquiries.filter((inquiry) => inquiry.storeId === storeId).length
        const there = questionsOf(demo, naverAccountId, false).length
        const { state, message } = rows.find((row) => row.storeId === storeId) ?? {}
        if (found !== there) throw new Error(`${found} of ${there} inquiries: ${state} ${message ?? ''}`)
      }
      await demo.picture('inquiries')
      return inquiries.length
    },
  },
  {
    name: 'inquiry-answered',
    async run(demo) {
      const { application, picture } = demo
      const open = (await snapshotOf(demo)).inquiries.length
      // Text inserted by this command raises input events as typing does, which setting the value
      // from a script would not. It goes to the focused element, so the focus comes first.
      await application.page(`(() => {
        const field = document.querySelector('[aria-label="문의 답변"]')
        field.focus()
        document.execCommand('insertText', false, ${JSON.stringify(ANSWER)})
      })()`)
      await picture('inquiry-answer')
      await press(application, '답변 등록')
      await sees(application, '답변이 등록되었습니다.')
      // Searches both stores, as the page decides which inquiry is open. None would mean that the
      // answer never arrived, and two that it was sent twice.
      const stored = [living, camping]
        .flatMap(({ naverAccountId }) => questionsOf(demo, naverAccountId, true))
        .flatMap(({ answers }) => answers.filter(({ content }) => content === ANSWER))
      if (stored.length !== 1) throw new Error(`The center holds it ${stored.length} times`)
      const isGone = async () => (await snapshotOf(demo)).inquiries.length === open - 1
      await until(isGone, 'the answered inquiry leaves the list')
      return 'once'
    },
  },
  {
    name: 'answered-elsewhere-refused',
    async run(demo) {
      const { questions } = demo.standIns.smartstore
      const asked = (['product', 'customer'] as const).map((kind) =>
        questions.ask(living.naverAccountId, kind),
      )
      // The questions must be collected while they are still open. Only then does the application
      // hold them as unanswered when the replies below reach the center.
      await collect(demo)
      // Between this collection and the seller's answers a colleague was faster.
      for (const question of asked) questions.reply(question, '오늘 출발했습니다.')
      const words = []
      for (const { kind, id } of asked) {
        // An inquiry's key is its kind and id, so a product question with the id 12 has the key
        // "product:12".
        const key = JSON.stringify(`${kind}:${id}`)
        const call = `kovela.inquiries.answerInquiry(${key}, ${JSON.stringify(ANSWER)}, false)`
        const { error } = await demo.application.page<{ error?: { message: string } }>(call)
        // An accepted answer leaves undefined here, which fails the comparison with the expected
        // words below.
        words.push(error?.message)
      }
      // The colleague's reply is the one answer allowed. A second would mean that the
      // application's answer got through despite the refusal.
      const twice = asked.filter(({ answers }) => answers.length !== 1)
      if (twice.length > 0) throw new Error(`Answered again: ${twice.map(({ title }) => title).join(', ')}`)
      if (words.some((word) => word !== ANSWERED_ELSEWHERE)) throw new Error(words.join(', '))
      return String(words[0])
    },
  },
  {
    name: 'new-inquiry-appears',
    async run(demo) {
      const title = demo.standIns.smartstore.center.events
        .get('buyer-asks')
        ?.run({ accountId: camping.naverAccountId, kind: 'customer' })
      // The keys from before the collection tell the new inquiry from those that were already
      // open: with five known and six found, one is left.
      const known = new Set((await snapshotOf(demo)).inquiries.map(({ key }) => key))
      const { inquiries } = await collect(demo)
      const added = inquiries.filter(({ key }) => !known.has(key))
      if (added.length !== 1 || added[0]?.title !== title) {
        throw new Error(`New are ${JSON.stringify(added.map((one) => one.title))}`)
      }
      // A value set by script raises no change event, so it is sent by hand. With the newest
      // first, the first row is the inquiry that has just come in.
      await demo.application.page(`(() => {
        const sorting = document.querySelector('[aria-label="문의 정렬"]')
        sorting.value = 'newest'
        sorting.dispatchEvent(new Event('change'))
        document.querySelector('.inquiry-row button').click()
      })()`)
      await sees(demo.application, String(title))
      await demo.picture('inquiry-new')
      return String(title)
    },
  },
]
