import {
  MAX_DELETE_COUNT,
  POPULAR_KEEP,
  PRODUCT_DELETE_ORDERS,
  VISIT_DAYS,
} from '../../shared/products/keeping/deletion-choices'
import type {
  DeleteRequest,
  DeletionPlan,
  DeletionProgress,
  DeletionResult,
  UndeletedProduct,
} from '../../shared/products/keeping/deletion-record'
import { PRODUCT_STATUS_LABELS } from '../../shared/products/center/product-status'
import { ask } from '../ui/bridge'
import { confirmAction } from '../ui/dialogs/work-dialog'
import { button, element } from '../ui/elements'
import { checkbox } from '../ui/fields'
import { follow } from '../ui/follow'
import { calendarDay, money, orderDate } from '../ui/formats'
import { openCandidateReview } from './candidate-review'
import { finalTally, planFacts, planNotes, runningTally } from './deletion-texts'
import type { CardStore } from './registration-card'
import { GOES_ON, line, unfinishedList, workingView } from './run-output'
import { startNotice } from './start-notice'
import { countField, workCard } from './work-card'

interface CardParts {
  /** False once another store is shown. */
  isShown: () => boolean
  /** Told whether this card's work runs in the store. */
  onBusy: (isRunning: boolean) => void
}

const statusLabels: Readonly<Record<string, string>> = PRODUCT_STATUS_LABELS

/** Deletes products of a store that have never sold, and shows every deletion there, whoever has started it. */
export function deletionCard({ storeId, title, marketplaceType }: CardStore, { isShown, onBusy }: CardParts) {
  const { card, controls, cover } = workCard({
    title: '상품 삭제',
    notice:
      marketplaceType === 'toss'
        ? '토스쇼핑은 삭제에 시간이 오래 걸리고, 센터 목록에서 빠지는 것은 더 늦어질 수 있습니다.'
        : undefined,
    description:
      '한 번이라도 판매된 상품(최근 2년 주문 이력·센터 누적판매)은 항상 제외합니다. 삭제는 되돌릴 수 없습니다.',
    covered: { title: '상품 등록 진행 중', text: '등록이 끝나면 삭제를 다시 사용할 수 있습니다.' },
  })
  let running = false
  let previewing = false
  /** Counts the records: an answer to a call from before the last one is outdated. */
  let revision = 0
  /** Results name products by their numbers only. */
  const names = new Map<string, string>()
  const started = startNotice('삭제를 시작했습니다. 다른 작업을 하셔도 됩니다.')

  const count = countField(MAX_DELETE_COUNT)
  const order = element('select')
  order.ariaLabel = '삭제 기준'
  for (const [value, label] of Object.entries(PRODUCT_DELETE_ORDERS)) order.add(new Option(label, value))
  const review = checkbox('삭제 전 목록 검토')
  const run = button('', () => {
    const wanted = count.check()
    if (wanted === undefined) return
    const request: DeleteRequest = {
      count: wanted,
      order: order.value === 'sold-out' ? 'sold-out' : 'oldest',
    }
    if (review.box.checked) void preview(request)
    else askToDelete(request)
  })
  controls.classList.add('controls')
  controls.append(count.label, order, review.label, run)
  const output = element('div', undefined, 'output')
  output.ariaLive = 'polite'
  card.append(output)
  for (const control of [count.input, review.box]) control.addEventListener('input', apply)

  function apply() {
    for (const control of [run, count.input, order, review.box]) control.disabled = running || previewing
    const wanted = count.value()
    const number = wanted === undefined ? '' : `${wanted}개 `
    run.textContent = review.box.checked ? `후보 ${number}보기` : `${number}삭제`
  }

  const askToDelete = (request: DeleteRequest) =>
    confirmAction(
      '상품 삭제 확인',
      `${request.count}개 · ${PRODUCT_DELETE_ORDERS[request.order]}\n판매된 적 있는 상품과 노출 상위 상품(네이버: 최근 ${VISIT_DAYS}일 방문수 상위 ${POPULAR_KEEP}개)은 빼고 바로 삭제합니다. 삭제는 되돌릴 수 없습니다.`,
      () => started.start(() => kovela.actions.deleteProducts(storeId, request)),
      { meta: title, danger: true, submitLabel: '상품 삭제', success: started.text },
    )

  async function preview(request: DeleteRequest) {
    previewing = true
    apply()
    output.replaceChildren(
      ...workingView('삭제 후보를 찾는 중… 판매 이력·노출 상위 상품과 상품 목록을 확인합니다.'),
    )
    const before = revision
    const answer = await ask(kovela.actions.previewProductDeletion(storeId, request))
    previewing = false
    apply()
    if (!isShown() || running || before !== revision) return
    if (answer.ok) showPlan(answer.data, request)
    else output.replaceChildren(line(answer.error.message, 'error'))
  }

  function remember({ candidates }: DeletionPlan) {
    for (const { id, productName } of candidates) names.set(id, productName)
  }

  const notesOf = (plan: DeletionPlan) => planNotes(plan).map(({ text, tone }) => line(text, tone))

  function showPlan(plan: DeletionPlan, { count: wanted, order: by }: DeleteRequest) {
    remember(plan)
    const facts = planFacts(plan)
    if (plan.candidates.length === 0) {
      output.replaceChildren(line(`삭제할 수 있는 후보가 없습니다. ${facts.slice(1).join(' · ')}`))
      return
    }
    const open = () =>
      openCandidateReview({
        title: '삭제 후보 검토',
        meta: `${title} · ${PRODUCT_DELETE_ORDERS[by]} ${wanted}개`,
        facts,
        notes: notesOf(plan),
        alert:
          '선택한 상품을 삭제합니다. 묶음마다 직전에 판매 이력을 다시 확인하며, 삭제는 되돌릴 수 없습니다.',
        columns: [
          { title: '상태', value: ({ status }) => statusLabels[status] ?? status, width: '64px' },
          { title: '가격', value: ({ price }) => money(price), isFigure: true, width: '88px' },
          { title: '등록일', value: ({ registeredAt }) => calendarDay(registeredAt), width: '80px' },
          { title: '상품번호', value: ({ channelProductNo }) => channelProductNo, isFigure: true },
        ],
        items: plan.candidates,
        id: ({ id }) => id,
        name: ({ productName }) => productName,
        submitLabel: (chosen) => (chosen > 0 ? `선택한 ${chosen}개 삭제` : '삭제할 상품을 고르세요'),
        submit: (ids) => started.start(() => kovela.actions.deleteReviewedProducts(storeId, ids)),
        success: started.text,
        danger: true,
      })
    const told = line(`삭제 후보 ${plan.candidates.length}개를 찾았습니다. `)
    told.append(button('목록 보기', open))
    output.replaceChildren(told)
    open()
  }

  function showProgress(record: DeletionProgress) {
    revision += 1
    running = record.state === 'running'
    if (record.state === 'failed') started.failed(failureOf(record))
    apply()
    onBusy(running)
    output.replaceChildren(...progressView(record))
  }

  const failureOf = ({ error = '' }: DeletionProgress) => `삭제하지 못했습니다: ${error}`

  function progressView(record: DeletionProgress): HTMLElement[] {
    const { state, stage, result, batches, batchesDone, deleted, failed, uncertain, skipped } = record
    if (state === 'done') return result ? resultView(result, record.finishedAt) : []
    if (state === 'failed') {
      // What was deleted before the failure is gone all the same.
      const isBegun = deleted + failed + uncertain + skipped > 0
      return [line(failureOf(record), 'error'), ...(isBegun ? [line(finalTally(record), 'warning')] : [])]
    }
    if (stage === 'planning') {
      return workingView('삭제할 상품을 고르는 중… 판매 이력과 상품 목록을 확인합니다.', GOES_ON)
    }
    return workingView(
      `삭제 중… ${batchesDone}/${batches} 묶음 · ${runningTally(record)}`,
      `${GOES_ON} 삭제 중에는 이 스토어의 상품 등록을 막습니다.`,
    )
  }

  function resultView(result: DeletionResult, finishedAt?: number): HTMLElement[] {
    const { deleted, failed, uncertain, skipped, plan } = result
    if (plan) remember(plan)
    const listed = (kind: string) => (one: UndeletedProduct) => ({
      kind,
      product: names.get(one.id) ?? one.id,
      reason: one.reason,
    })
    const left = [
      ...failed.map(listed('실패')),
      ...uncertain.map(listed('확인 필요')),
      ...skipped.map(listed('제외')),
    ]
    const tally = finalTally({
      deleted: deleted.length,
      failed: failed.length,
      uncertain: uncertain.length,
      skipped: skipped.length,
    })
    // They may be gone all the same.
    const none = uncertain.length > 0 ? '삭제 여부 확인 필요' : '삭제된 상품 없음'
    const time = finishedAt === undefined ? '' : ` · ${orderDate(finishedAt)}`
    return [
      line(`${deleted.length > 0 ? '삭제 완료' : none}${time}`, 'done'),
      line(tally, failed.length + uncertain.length > 0 ? 'warning' : 'muted'),
      ...(plan ? [line(planFacts(plan).join(' · ')), ...notesOf(plan)] : []),
      ...unfinishedList(`실패·확인 필요·제외 목록 (${left.length}개)`, left),
    ]
  }

  const end = follow({
    listen: kovela.productDeletion.onUpdated,
    read: () => kovela.productDeletion.get(storeId),
    take(record, initial) {
      if (!isShown()) end()
      else if (record?.storeId === storeId && !(initial && (previewing || revision > 0))) showProgress(record)
    },
  })

  apply()
  return { card, cover, end }
}
