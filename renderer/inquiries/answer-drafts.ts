import { questionName } from '../../shared/inquiries/inquiry-list'
import type { AnswerDraft, Inquiry } from '../../shared/inquiries/inquiry-record'
import { ask } from '../ui/bridge'

export const isSameQuestion = (one: Inquiry | undefined, other: Inquiry | undefined): boolean =>
  (one && questionName(one)) === (other && questionName(other))

const isBegun = (draft: AnswerDraft | undefined): draft is AnswerDraft => !!draft?.text.trim()

/**
 * The unfinished answers, each with the question as it was when the seller began: what the customer writes meanwhile is
 * easily missed. The main process keeps them, too, because the session or the window may end meanwhile.
 */
export class AnswerDrafts {
  readonly #drafts = new Map<string, AnswerDraft>()
  /** After an answer was kept back: the question for which it was, and the one that the seller was told to read. */
  readonly #told = new Map<string, { old: string; read?: string }>()

  textFor(inquiry: Inquiry): string {
    return this.#drafts.get(questionName(inquiry))?.text ?? ''
  }

  keep(inquiry: Inquiry, text: string) {
    const name = questionName(inquiry)
    const draft = { text, question: this.begunFor(inquiry) }
    this.#drafts.set(name, draft)
    if (!isBegun(draft)) this.#told.delete(name)
    void ask(kovela.inquiries.keepDraft(name, draft))
  }

  /** What the seller had read when they began the answer. */
  begunFor(inquiry: Inquiry): string {
    const draft = this.#drafts.get(questionName(inquiry))
    return isBegun(draft) ? draft.question : inquiry.question
  }

  /** What the seller has read by now. */
  readOf(inquiry: Inquiry): string {
    return this.#told.get(questionName(inquiry))?.read ?? this.begunFor(inquiry)
  }

  /** The answer was kept back, and the seller told to read what is new. That may not be here yet. */
  keptBack(inquiry: Inquiry, old: string) {
    this.#told.set(questionName(inquiry), { old })
  }

  /** Call it with what the seller sees. */
  shown(inquiry: Inquiry) {
    const told = this.#told.get(questionName(inquiry))
    if (told && inquiry.question !== told.old) told.read ??= inquiry.question
  }

  async load() {
    const answer = await ask(kovela.inquiries.drafts())
    if (!answer.ok) return
    for (const [name, draft] of Object.entries(answer.data)) {
      if (!this.#drafts.has(name)) this.#drafts.set(name, draft)
    }
  }
}
