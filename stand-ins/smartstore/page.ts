import { escaped, page } from '../page'

/** Asks for the code on the seller's phone; any six digits are accepted. */
export const twoStepPage = (code: string, message = '') =>
  page(
    '2단계 인증',
    `<h1>2단계 인증</h1><p>휴대전화 앱에 표시된 인증번호 6자리를 입력해 주세요.</p>
    <form method="post" action="/two-step">
      <input type="hidden" name="login" value="${escaped(code)}">
      <input name="number" inputmode="numeric" placeholder="인증번호" autofocus>
      <button>확인</button>
      <p role="alert">${message}</p>
    </form>`,
  )

export const isTwoStepNumber = (text: string | undefined) => /^\d{6}$/.test(text ?? '')
