/*
 * Lets the seller register products in one store, picked at random or by pasted codes, and shows
 * how the run stands. A button leads through a confirmation, or a preview with a review, to
 * `start`, which makes the call over the bridge. That answer only opens the run; its course
 * arrives as records through `follow` and is drawn by `showProgress`. Calls and records overlap in
 * any order, so `running`, `revision` and `askedAt` decide together which of them may still draw.
 * The owner has to call `block` while other work runs in the store and `end` before it drops the
 * card.
 */
import type { IpcResult } from '../../shared/bridge-contract'
import type { MarketplaceType } from '../../shared/market/marketplace'
import {
  type LeftOutProduct,
  REGISTER_FORM_MISSING,
  type RegisterPreview,
  type RegistrationProgress,
  type RegistrationResult,
} from '../../shared/products/registration-record'
import { ST11_REGISTER_PAUSED, ST11_REGISTER_PAUSED_MESSAGE } from '../../shared/st11/register-pause'
import { ask } from '../ui/bridge'
import { choice } from '../ui/choice'
import { toast } from '../ui/dialogs/toast'
import { confirmAction } from '../ui/dialogs/work-dialog'
import { button, element } from '../ui/elements'
import { checkbox } from '../ui/fields'
import { follow } from '../ui/follow'
import { money, orderDate } from '../ui/formats'
import { openCandidateReview } from './candidate-review'
import { pauseRow } from './pause-row'
import {
  codesIn,
  enrichmentStatus,
  optionLabels,
  previewFacts,
  progressText,
  registerLimitText,
  runPrefix,
} from './registration-texts'
import { GOES_ON, line, type Unfinished, unfinishedList, workingView } from './run-output'
import { startNotice } from './start-notice'
import { countField, workCard } from './work-card'

export interface CardStore {
  storeId: string
  title: string
  marketplaceType: MarketplaceType
}

interface CardParts {
  /** False once another store is shown. */
  isShown: () => boolean
  /** Told whether this card's work runs in the store. */
  onBusy: (isRunning: boolean) => void
}

/** The page offers less than one run could take, so that a typing error does not fill a store. */
const MOST_AT_ONCE = 500
const CONFLICT = '이 스토어의 상품 작업이 진행 중입니다.'

/**
 * `as const` keeps `ok` the literal false, so a refusal made here has the shape of a failed bridge
 * answer and takes the same path.
 */
const refused = (code: string, message: string) => ({ ok: false, error: { code, message } }) as const

/** Registers products in a store and shows every registration there, whoever has started it. */
export function registrationCard(
  { storeId, title, marketplaceType }: CardStore,
  { isShown, onBusy }: CardParts,
) {
  // Locks both submit buttons through `apply`, and is checked again in `start` and `preview`.
  const paused = ST11_REGISTER_PAUSED && marketplaceType === 'st11'
  const { card, heading, controls, cover } = workCard({
    title: '상품 등록',
    notice: paused
      ? ST11_REGISTER_PAUSED_MESSAGE
      : marketplaceType === 'toss'
        ? '토스쇼핑은 등록에 시간이 오래 걸리고, 센터 목록에 보이는 것은 더 늦어질 수 있습니다.'
        : undefined,
    description: registerLimitText(marketplaceType),
    covered: { title: '상품 삭제 진행 중', text: '삭제가 끝나면 등록을 다시 사용할 수 있습니다.' },
  })
  const started = startNotice('등록을 시작했습니다. 다른 작업을 하셔도 됩니다.')
  let running = false
  let previewing = false
  let blocked = false
  /** Counts the records: an answer to a call from before the last one is outdated. */
  let revision = 0
  /** When the seller last asked for something here, or when the run began that is shown since. */
  let askedAt = 0
  /** The list of what a run did not register. */
  let leftOut: { run: string; list: HTMLElement[] } = { run: '', list: [] }

  const method = choice(
    '고르는 방법',
    'register-method',
    [
      ['random', '랜덤 상품'],
      ['codes', '오너클랜 상품번호'],
    ],
    showMethod,
  )
  heading.append(method.element)

  const count = countField(MOST_AT_ONCE)
  const review = checkbox('등록 전 목록 확인')
  const submitRandom = button('', () => {
    const wanted = count.check()
    if (wanted === undefined) return
    // The preview needs no confirmation because it registers nothing. The seller decides in the
    // review that follows.
    if (review.box.checked) void preview(wanted)
    else
      askToStart('랜덤 상품 등록 확인', wanted, () =>
        kovela.actions.addRandomProducts(storeId, { count: wanted }),
      )
  })
  submitRandom.className = 'filled'
  const random = element('div', undefined, 'method')
  const randomControls = element('div', undefined, 'controls')
  randomControls.append(count.label, review.label, submitRandom)
  random.append(line('루마로가 선정한 상품 중에서 골라 등록합니다.'), randomControls)
  // The text of the button depends on both the count and the check box, so either one has to
  // trigger `apply`.
  for (const control of [count.input, review.box]) control.addEventListener('input', apply)

  const codes = element('textarea')
  codes.rows = 4
  codes.ariaLabel = '오너클랜 상품번호'
  codes.placeholder = 'W123ABC\nW456DEF'
  codes.spellcheck = false
  codes.addEventListener('input', apply)
  const codeCount = element('span')
  codeCount.role = 'status'
  const submitCodes = button('', () => {
    const { codes: wanted, others } = codesIn(codes.value)
    // All or nothing: with "W123ABC, 12" there is one code and one piece that is none, and nothing
    // is sent. `apply` disables the button on the same condition.
    if (wanted.length === 0 || others.length > 0) return
    askToStart('OC 상품 등록 확인', wanted.length, () =>
      kovela.actions.registerByOwnerclanCodes(storeId, wanted),
    )
  })
  submitCodes.className = 'filled'
  const pasted = element('div', undefined, 'method')
  const pastedControls = element('div', undefined, 'controls')
  pastedControls.append(codeCount, submitCodes)
  pasted.append(
    line('오너클랜 상품번호(W로 시작하는 7자리)를 줄바꿈·쉼표·공백으로 구분해 붙여 넣으세요.'),
    codes,
    pastedControls,
  )

  const output = element('div', undefined, 'output')
  // Screen readers announce what changes in here without the focus having to move.
  output.ariaLive = 'polite'
  const fill = pauseRow(storeId, isShown)
  controls.append(random, pasted)
  card.append(output, fill.row)

  // Hides the other method instead of emptying it, so a typed count or pasted codes survive
  // switching back and forth.
  function showMethod(shown: 'random' | 'codes') {
    method.show(shown)
    random.hidden = shown !== 'random'
    pasted.hidden = shown !== 'codes'
  }

  /** Brings labels and locks in line with everything that they depend on. */
  function apply() {
    // A run, a preview or a deletion in the store each lock the controls, and one ending must not
    // unlock them while another goes on. That is why the three flags are kept apart.
    const isBusy = running || previewing || blocked
    for (const control of [count.input, review.box, codes]) control.disabled = isBusy
    for (const control of method.element.querySelectorAll('button')) control.disabled = isBusy
    const wanted = count.value()
    const number = wanted === undefined ? '' : `${wanted}개 `
    // `number` brings its own trailing space: 20 gives "20개 등록" or, with the review, "후보 20개 보기".
    // Without a count just "등록" or "후보 보기" is left.
    submitRandom.textContent = review.box.checked ? `후보 ${number}보기` : `${number}등록`
    // An unusable count does not disable this button. Pressing it runs `count.check()`, and the
    // handler stops there.
    submitRandom.disabled = isBusy || paused

    const { codes: valid, others } = codesIn(codes.value)
    codeCount.textContent = `${valid.length}개${others.length > 0 ? ` · 잘못된 코드: ${others.join(', ')}` : ''}`
    codeCount.className = others.length > 0 ? 'error' : 'muted'
    submitCodes.textContent = valid.length > 0 ? `${valid.length}개 등록` : '등록'
    submitCodes.disabled = isBusy || paused || valid.length === 0 || others.length > 0
  }

  function setRunning(next: boolean) {
    running = next
    apply()
    onBusy(next)
  }

  // The success text has to be the one held by `started`, because a failure retracts the toast by
  // that same text.
  const askToStart = (question: string, wanted: number, action: () => Promise<IpcResult>) =>
    confirmAction(question, `${wanted}개 상품을 등록합니다.`, () => start(action), {
      meta: title,
      submitLabel: '상품 등록',
      success: started.text,
    })

  /** The answer says only that the registration has begun. From then on its records tell how it stands. */
  async function start(action: () => Promise<IpcResult>): Promise<IpcResult> {
    if (paused) return refused('ST11_REGISTER_PAUSED', ST11_REGISTER_PAUSED_MESSAGE)
    // The buttons were checked when the dialog opened, but a run, a deletion or a change of store
    // may have come in between. So the state is checked once more on submitting.
    if (!isShown() || blocked || running) return refused('CONFLICT', CONFLICT)
    // Set before the call, so that `showProgress` can tell ended runs from before this request by
    // their earlier start.
    askedAt = Date.now()
    setRunning(true)
    output.replaceChildren(...workingView('등록 준비 중… 후보·한도·중복을 확인합니다.', GOES_ON))
    // If the revision moves during the call, a record has already told how the run stands.
    const before = revision
    const answer = await started
      .start(action)
      .catch((error: unknown) =>
        refused('UNKNOWN', (error instanceof Error && error.message) || '등록을 시작하지 못했습니다.'),
      )
    // A failed answer unlocks the card only if no record came meanwhile. Otherwise the record
    // decides, for example when `started` turns a good answer into a failure because the run has
    // failed by then. The dialog gets the answer in either case.
    if (!answer.ok && before === revision && isShown()) {
      setRunning(false)
      output.replaceChildren(line(answer.error.message, 'error'))
    }
    return answer
  }

  async function preview(wanted: number) {
    if (paused) return
    askedAt = Date.now()
    // Locks this card only. `onBusy` is not called, so the deletion card stays usable during a
    // preview.
    previewing = true
    apply()
    output.replaceChildren(...workingView('등록 후보를 찾는 중… 후보·한도·중복을 확인합니다.'))
    const before = revision
    const answer = await kovela.actions
      .previewRandomProducts(storeId, { count: wanted })
      .catch((error: unknown) =>
        refused('UNKNOWN', (error instanceof Error && error.message) || '후보를 불러오지 못했습니다.'),
      )
    // Unlocked before the check below, or an outdated answer would leave the card locked for good.
    previewing = false
    apply()
    // The candidates are dropped if another store is shown, a run has begun or a record has been
    // drawn since the request.
    if (!isShown() || running || before !== revision) return
    if (answer.ok) showPreview(answer.data)
    else output.replaceChildren(line(answer.error.message, 'error'), ...formFolder(answer.error.code))
  }

  function showPreview(found: RegisterPreview) {
    const { candidates, excluded } = found
    const facts = previewFacts(found, marketplaceType)
    // A function, since an element can stand in one place only and each opening of the review
    // needs a list of its own.
    const excludedList = () =>
      unfinishedList(`제외 목록 (${excluded.length}개)`, excluded.map(unfinished('제외')))
    if (candidates.length === 0) {
      // The first fact is the number of candidates, which this sentence already gives as none. The
      // cut relies on the order in `previewFacts`.
      const text = `등록할 수 있는 후보가 없습니다. ${facts.slice(1).join(' · ')}`
      output.replaceChildren(line(text), ...excludedList())
      return
    }
    const open = () =>
      openCandidateReview({
        title: '등록 후보 검토',
        meta: `${title} · 루마로 선정 상품`,
        facts,
        notes: excludedList(),
        columns: [
          { title: '판매가', value: ({ salePrice }) => money(salePrice), isFigure: true, width: '72px' },
          { title: '카테고리', value: ({ category }) => category || '—' },
          { title: '옵션 형태', value: ({ optionKind }) => optionLabels[optionKind], width: '140px' },
        ],
        items: candidates,
        id: ({ productId }) => productId,
        name: ({ productName }) => productName,
        submitLabel: (chosen) => (chosen > 0 ? `선택한 ${chosen}개 등록` : '등록할 상품을 고르세요'),
        // Goes through `start` like the other ways, so its checks also hold for a review that was
        // left open for a while.
        submit: (ids) => start(() => kovela.actions.registerReviewedProducts(storeId, ids)),
        success: started.text,
      })
    const told = line(`등록 후보 ${candidates.length}개를 찾았습니다. `)
    told.append(button('목록 보기', open))
    output.replaceChildren(told)
    // Opens at once. The button stays behind for a seller who closes the review and wants it back.
    open()
  }

  function showProgress(record: RegistrationProgress) {
    // Products of an earlier run may get their search texts for a long time. That must not hide what was asked for since.
    if (record.state !== 'running' && record.startedAt < askedAt) return
    // Counted only after the check above, so that a skipped record does not make a pending answer
    // outdated.
    revision += 1
    setRunning(record.state === 'running')
    if (record.state === 'running') {
      // From now on the shown run sets the mark. Asked at 1000 and started at 1005, its final
      // record has 1005 < 1005, which is false, and is drawn; the final record of a run from 900
      // is skipped.
      askedAt = record.startedAt
      output.replaceChildren(...workingView(progressText(record), GOES_ON))
      return
    }
    const { result } = record
    const failure = `${runPrefix(record)}등록하지 못했습니다: ${record.error ?? ''}`
    // Withdraws the notice of the start, or makes a start that is still waiting for its answer
    // report the failure.
    if (record.state === 'failed') started.failed(failure)
    const list = result ? leftOutOf(record, result) : []
    // The list stays in its place: the seller may be reading it while the products still get their search texts.
    for (const child of output.querySelectorAll(':scope > *'))
      if (!list.some((one) => one === child)) child.remove()
    // Put in front, so that the fresh lines stand above a list that was kept.
    output.prepend(
      ...(record.state === 'failed' ? [line(failure, 'error')] : []),
      ...(result ? resultView(record, result) : []),
      ...formFolder(record.missing),
      // Other marketplaces get no search texts.
      ...(result && marketplaceType === 'naver' ? searchTexts(record, result) : []),
    )
    // Appends only a newly built list. Appending one that is already there would move it and could
    // cost its scroll position and focus.
    output.append(...list.filter((one) => !one.isConnected))
  }

  function leftOutOf({ startedAt }: RegistrationProgress, { failed, excluded }: RegistrationResult) {
    // Start time and both counts form the key, such as "1005 2 3". As long as it stays the same
    // the same elements are returned, and `showProgress` relies on that when it compares them by
    // identity.
    const run = [startedAt, failed.length, excluded.length].join(' ')
    if (leftOut.run !== run) {
      const items = [...failed.map(unfinished('실패')), ...excluded.map(unfinished('제외'))]
      leftOut = { run, list: unfinishedList(`실패·제외 목록 (${items.length}개)`, items) }
    }
    return leftOut.list
  }

  const leave = follow({
    listen: kovela.productRegistration.onUpdated,
    read: () => kovela.productRegistration.get(storeId),
    // An `initial` record may be older than what has happened here since, so it is dropped once
    // there is a preview, a run or a drawn record. Records of other stores are skipped.
    take(record, initial) {
      if (!isShown()) leave()
      else if (record?.storeId === storeId && !(initial && (previewing || running || revision > 0))) {
        showProgress(record)
      }
    },
  })

  showMethod('random')
  // Gives the two submit buttons their first labels, as they are created without text.
  apply()
  return {
    card,
    /** While products of the store are being deleted. */
    block(isBlocked: boolean) {
      // `start` reads this flag too, so a confirmation that is already open is refused while the
      // deletion runs.
      blocked = isBlocked
      apply()
      cover(isBlocked)
    },
    end() {
      leave()
      fill.end()
    },
  }
}

async function openFolder() {
  const answer = await ask(kovela.app.openDataFolder())
  if (!answer.ok) toast(answer)
}

/** SmartStore takes new products only in its own form, which the seller has to save there. */
const formFolder = (missing?: string) =>
  missing === REGISTER_FORM_MISSING ? [button('폴더 열기', openFolder)] : []

/**
 * Takes the kind first, so that the result can be handed to `map`. A product "컵" with the ID P1
 * becomes "컵 (P1)", and one without a name just "P1".
 */
const unfinished =
  (kind: string) =>
  ({ productId, productName, reason }: LeftOutProduct): Unfinished => ({
    kind,
    product: productName ? `${productName} (${productId})` : productId,
    reason,
  })

function resultView(record: RegistrationProgress, result: RegistrationResult): HTMLElement[] {
  const { registered, failed, excluded, replaced, stopped, unconfirmed = 0 } = result
  // Unconfirmed products count as a success: 0 registered and 2 unconfirmed still read "등록 완료".
  const ended = registered.length + unconfirmed > 0 ? '등록 완료' : '등록된 상품 없음'
  // A failed run is called that even if it also has a reason for stopping. The reason comes next,
  // and the counts decide last.
  const outcome = record.state === 'failed' ? '등록 중단' : stopped === undefined ? ended : '등록 대기'
  const time = record.finishedAt === undefined ? '' : ` · ${orderDate(record.finishedAt)}`
  const tally = [
    `등록 ${registered.length}개`,
    ...(unconfirmed > 0 ? [`목록 확인 대기 ${unconfirmed}개`] : []),
    `실패 ${failed.length}개`,
    `제외 ${excluded.length}개`,
    `교체 ${replaced}개`,
    ...(stopped === undefined ? [] : [`대기: ${stopped}`]),
  ]
  return [
    line(`${runPrefix(record)}${outcome}${time}`, 'done'),
    line(tally.join(' · '), failed.length > 0 ? 'warning' : 'muted'),
  ]
}

function searchTexts(record: RegistrationProgress, result: RegistrationResult): HTMLElement[] {
  const { text, tone } = enrichmentStatus(record, result)
  return text ? [line(text, tone)] : []
}
