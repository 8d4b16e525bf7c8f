/*
 * Builds the parts of an error report form and hands the caller small functions to drive it,
 * instead of sending anything itself. The caller places `parts`, asks `isComplete` before going
 * on, then takes the values with `input`. The screenshot is known when the form is made and leaves
 * through `input` as a yes or no. The reference image takes another way: it is picked and cleared
 * by calls over the bridge, and the form holds only its preview. `picture` also serves the preview
 * of the report.
 */
import {
  areaForPage,
  ERROR_REPORT_DESCRIPTION_MAX,
  ERROR_REPORT_DESCRIPTION_MIN,
  type ErrorReportArea,
  errorReportAreaLabels,
  errorReportAreas,
  type ErrorReportBegun,
  type ErrorReportInput,
  type ReportImagePreview,
} from '../../shared/notices/error-report'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { checkbox, field } from '../ui/fields'
import { figure } from '../ui/formats'

/** What the seller says about the problem, and the pictures that may go with it. */
export function reportForm(page: string, begun: ErrorReportBegun, say: (problem: string) => void) {
  const area = element('select')
  area.ariaLabel = '신고 영역'
  area.append(...errorReportAreas.map((one) => new Option(errorReportAreaLabels[one], one)))
  area.value = areaForPage(page)

  const description = element('textarea')
  description.ariaLabel = '오류 설명'
  description.rows = 4
  description.maxLength = ERROR_REPORT_DESCRIPTION_MAX
  description.placeholder = '어느 화면에서 무엇을 했을 때 어떤 문제가 생겼는지 적어 주세요.'
  const counter = element('p', undefined, 'muted small-text digits')
  // Characters still needed after trimming, so spaces alone count for nothing. Zero or less means
  // long enough: were the minimum 10, four typed letters would give 6 and twelve would give -2.
  const missing = () => ERROR_REPORT_DESCRIPTION_MIN - description.value.trim().length
  const count = () => {
    const more = missing() > 0 ? ` · ${missing()}자 더 적어 주세요` : ''
    counter.textContent = ` ${figure(description.value.trim().length)} / ${figure(ERROR_REPORT_DESCRIPTION_MAX)}${more}`
    // Typing can only take the error mark away. It is set in `isComplete`, so the seller sees no
    // error before trying to go on.
    if (missing() <= 0) counter.classList.remove('error')
  }
  description.addEventListener('input', count)
  // Fills the counter once by hand, since no input event has come yet.
  count()

  const range = `${ERROR_REPORT_DESCRIPTION_MIN}~${figure(ERROR_REPORT_DESCRIPTION_MAX)}`
  const words = element('div')
  words.append(field(`설명 (${range}자, 필수)`, description), counter)
  const screenshot = screenshotChoice(begun)
  return {
    parts: [
      element('p', '고객 이름·전화·주소·문의 내용·아이디·비밀번호는 설명에 적지 마세요.', 'alert warning'),
      field('영역', area),
      words,
      screenshot.element,
      referenceChoice(say),
    ],
    focus: () => description.focus(),
    /** Shows what is missing, if anything is. */
    isComplete() {
      // Tests the same `missing` as the counter, so the hint and the refusal cannot disagree.
      if (missing() <= 0) return true
      counter.classList.add('error')
      description.focus()
      return false
    },
    // Read at the moment of the call, so later edits need a new call. The text goes as typed,
    // untrimmed, and a select value that matches no known area becomes 'other'.
    input: (): ErrorReportInput => ({
      area: errorReportAreas.find((one) => one === area.value) ?? ('other' satisfies ErrorReportArea),
      description: description.value,
      attachScreenshot: screenshot.isChosen(),
    }),
  }
}

/** The screen as it was when the button was pressed. It is sent only if the seller ticks it. */
function screenshotChoice(begun: ErrorReportBegun) {
  const whole = element('div', undefined, 'report-picture')
  const { label, box } = checkbox('스크린샷 첨부')
  whole.append(label)
  if ('screenshot' in begun) {
    whole.append(
      picture(begun.screenshot, '신고 버튼을 누른 순간의 화면'),
      element('p', '고객 이름·전화·주소가 보이면 첨부하지 마세요.', 'alert warning'),
    )
  } else {
    // A disabled box stays unticked, so `isChosen` gives false when there is no screenshot.
    box.disabled = true
    const reason = begun.screenshotUnavailable || '스크린샷을 첨부할 수 없습니다.'
    whole.append(element('p', `${reason} 스크린샷 없이 신고할 수 있습니다.`, 'muted'))
  }
  return { element: whole, isChosen: () => box.checked }
}

/** A picture of the seller's own. */
function referenceChoice(say: (problem: string) => void) {
  const whole = element('div', undefined, 'report-picture')
  const add = button('', async () => {
    // Closed while the pick is pending, so that a second press cannot start another one.
    add.disabled = true
    say('')
    const answer = await ask(kovela.errorReports.pickReference())
    add.disabled = false
    if (!answer.ok) say(answer.error.message)
    else if (answer.data) show(answer.data)
  })
  const remove = button('참고 이미지 빼기', async () => {
    remove.disabled = true
    const answer = await ask(kovela.errorReports.clearReference())
    remove.disabled = false
    if (answer.ok) show()
    else say(answer.error.message)
  })
  const buttons = element('div', undefined, 'button-row')
  buttons.append(add, remove)
  const note = element(
    'p',
    '화면과 별도로 참고할 이미지(PNG·JPG) 1장을 붙일 수 있습니다. 고객 이름·전화·주소가 보이면 첨부하지 마세요.',
    'muted',
  )
  // Called without an image it returns to the empty state. It also gives the add button its label,
  // which is made blank, so it has to run once before `whole` is returned.
  function show(image?: ReportImagePreview) {
    add.textContent = image ? '다른 이미지로 바꾸기' : '참고 이미지 추가'
    remove.hidden = image === undefined
    whole.replaceChildren(buttons, ...(image ? [picture(image, '첨부한 참고 이미지')] : []), note)
  }
  show()
  return whole
}

export function picture({ dataUrl }: ReportImagePreview, description: string): HTMLImageElement {
  const image = element('img')
  image.src = dataUrl
  image.alt = description
  return image
}
