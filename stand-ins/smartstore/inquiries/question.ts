/*
 * Makes up buyers' questions from fixed wordings and the orders of an `OrderBook`, keeps those of
 * all stores in one array, and takes the answers. `addMonth` fills a store through `ask` and
 * `reply`, the same methods that add a single question or answer later. Whether a question is
 * answered is not stored but follows from its `answers`, so a reply moves it from one list of `of`
 * to the other. Orders have to be in the book before questions are asked, because `ask` draws one
 * of them.
 */
import { HOUR } from '../../../shared/base/time'
import { Dice } from '../../dice'
import type { Order } from '../../orders/order'
import type { OrderBook } from '../../orders/order-book'

/** A buyer's question: on a product's page, or about an order. */
export interface Question {
  id: number
  kind: 'product' | 'customer'
  accountId: string
  askedAt: number
  order: Order
  category: string
  title: string
  /** HTML. */
  content: string
  secret: boolean
  /** A question on a product's page may get several. */
  answers: { id: number; content: string }[]
}

type Wording = readonly [category: string, title: string, content: string]

const productWordings: readonly Wording[] = [
  ['상품', '재입고 문의', '<p>품절된 색상은 언제 다시 들어오나요?</p>'],
  ['상품', '크기 문의', '<p>가로 길이가 정확히 몇 cm인가요?<br>틈새에 넣으려고 합니다.</p>'],
  ['상품', '세탁 방법', '<p>세탁기에 돌려도 되나요? &quot;손세탁&quot;만 된다는 후기가 있어서요.</p>'],
  ['상품', '묶음배송', '<p>두 개를 사면 배송비는 한 번만 내나요?</p>'],
]
const customerWordings: readonly Wording[] = [
  ['배송', '언제 출발하나요', "<p>주말 전에 받을 수 있을까요? '급해요'</p>"],
  [
    '배송',
    '송장 조회가 안 됩니다',
    '<p>송장번호를 눌러도 조회가 되지 않습니다.</p><p>확인 부탁드립니다.</p>',
  ],
  ['교환', '색상을 잘못 골랐어요', '<div>다른 색상으로 바꾸고 싶습니다.</div>'],
  ['반품', '반품 배송비', '<p>단순 변심이면 배송비가 얼마인가요?</p>'],
  ['환불', '환불은 언제 되나요', '<p>취소했는데 아직 환불 전입니다.</p>'],
]
const answer = '안녕하세요, 고객님. 문의 주셔서 감사합니다. 확인 후 바로 처리해 드리겠습니다.'

export class Questions {
  readonly #dice = new Dice(20_270_102)
  readonly #book: OrderBook
  readonly #all: Question[] = []
  /**
   * Counted up before use and shared by questions and answers, so the first ID is 710000001 and an
   * answer never has the ID of a question.
   */
  #serial = 710_000_000

  constructor(book: OrderBook) {
    this.#book = book
  }

  /** Newest first. */
  of(accountId: string, kind: Question['kind'], answered: boolean) {
    // `>` binds tighter than `===`: "has an answer" is compared with `answered`. The result is a
    // new array, but its questions are the stored objects.
    return this.#all
      .filter(
        (question) =>
          question.accountId === accountId &&
          question.kind === kind &&
          question.answers.length > 0 === answered,
      )
      .toSorted((a, b) => b.askedAt - a.askedAt)
  }

  /**
   * Compares IDs as text, since they arrive as part of a path, a form field or a JSON number. An
   * ID of another store or kind gives undefined.
   */
  find(accountId: string, kind: Question['kind'], id: unknown) {
    return this.#all.find(
      (question) =>
        question.accountId === accountId && question.kind === kind && String(question.id) === String(id),
    )
  }

  ask(accountId: string, kind: Question['kind'], askedAt = Date.now()): Question {
    const wordings = kind === 'product' ? productWordings : customerWordings
    const [category, title, content] = this.#dice.pick(wordings)
    const question: Question = {
      id: ++this.#serial,
      kind,
      accountId,
      askedAt,
      order: this.#dice.pick(this.#book.of(accountId)),
      category,
      title,
      content,
      secret: this.#dice.roll() < 0.3,
      answers: [],
    }
    this.#all.push(question)
    return question
  }

  /**
   * Changes the stored question in place. The content is kept and returned without the spaces
   * around it.
   */
  reply(question: Question, content: string) {
    const answer = { id: ++this.#serial, content: content.trim() }
    question.answers.push(answer)
    return answer
  }

  /** Adds questions of both kinds from the last month. Those older than two days are answered. */
  addMonth(accountId: string, { open = 5, answered = 25 } = {}, now = Date.now()) {
    // With the defaults a store gets 60 questions: 5 open and 25 answered ones of each kind.
    for (const kind of ['product', 'customer'] as const) {
      for (let index = 0; index < open; index += 1) this.ask(accountId, kind, this.#ago(now, 0, 48))
      for (let index = 0; index < answered; index += 1) {
        this.reply(this.ask(accountId, kind, this.#ago(now, 48, 700)), answer)
      }
    }
  }

  #ago(now: number, least: number, most: number) {
    return now - this.#dice.whole(least * HOUR, most * HOUR)
  }
}
