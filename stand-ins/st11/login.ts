/*
 * Leads a seller from the login form to the office's screens over three hosts that share one
 * `Sessions`. A right login stores the seller's choice on the account and answers with the cookies
 * from `sessions.logIn`; after that the handlers know the seller by `session` alone. While
 * `session.twoFactor` is set, a screen sends the browser on to the page for the number, and a
 * well-formed number clears the flag.
 */
import { html, json, redirect, type Site, typedValuesScript, withCookies } from '../server'
import { escaped, page } from '../page'
import type { Account } from './accounts'
import { LOGIN_PATH, OFFICE, TWO_FACTOR_PATH } from './hosts'
import type { Sessions, Visitor } from './sessions'

/** Like the real form it takes what is typed, not what a script puts into a field, and may come late. */
const loginPage = (returnUrl: string, formDelayMs: number, message = '') =>
  page(
    '11번가 로그인',
    `<h1>11번가 셀러오피스 로그인</h1>
    <template><form name="login_form" method="post" action="${LOGIN_PATH}">
      <input type="hidden" name="returnURL" value="${escaped(returnUrl)}">
      <input id="loginName" name="loginName" placeholder="아이디"><br>
      <input id="passWord" name="passWord" type="password" placeholder="비밀번호"><br>
      <button class="c-button c-button--submit" disabled>로그인</button>
      <p role="alert">${message}</p>
    </form></template>
    <script>
      ${typedValuesScript}
      setTimeout(() => {
        document.body.append(document.querySelector('template').content)
        const button = document.querySelector('button')
        typedValues([loginName, passWord], (typed) => {
          button.disabled = !typed.loginName || !typed.passWord
        })
      }, ${formDelayMs})
    </script>`,
  )

const twoFactorPage = (message = '') =>
  page(
    '2단계 인증',
    `<h1>2단계 인증</h1><p>휴대전화로 받은 인증번호 6자리를 입력해 주세요.</p>
    <form method="post" action="${TWO_FACTOR_PATH}">
      <input name="number" inputmode="numeric" placeholder="인증번호" autofocus>
      <button>확인</button>
      <p role="alert">${message}</p>
    </form>`,
  )

export function loginRoutes(
  { login, apis, office }: Record<'login' | 'apis' | 'office', Site<Visitor>>,
  accounts: readonly Account[],
  sessions: Sessions,
) {
  // Returned to the caller and read anew at each GET of the login page, so a changed `delayMs`
  // counts from the next request on. Replace the field, not the object, or the handler keeps the
  // old value.
  const form = { delayMs: 0 }
  login.on(`GET ${LOGIN_PATH}`, ({ query: { returnURL = OFFICE } }) =>
    html(loginPage(returnURL, form.delayMs)),
  )

  login.on<Record<string, string | undefined>>(`POST ${LOGIN_PATH}`, ({ body }) => {
    const { loginName, passWord, returnURL = OFFICE, soKeepLogin } = body
    const account = accounts.find(({ loginId }) => loginId === loginName)
    // For an unknown name without a `passWord` field both sides are undefined and so equal, which
    // makes `isRight` true. The separate test for an undefined account below is therefore needed.
    const isRight = account?.password === passWord && account?.mode !== 'wrong-password'
    if (account === undefined || !isRight) {
      // The form comes back without delay here, whatever `delayMs` says, and keeps `returnURL` for
      // the next try.
      return html(loginPage(returnURL, 0, '아이디 또는 비밀번호가 올바르지 않습니다.'))
    }
    account.keepsLogin = soKeepLogin === 'on'
    // Status 303 makes the browser follow with a GET instead of posting the password again.
    return withCookies(redirect(returnURL, 303), sessions.logIn(account))
  })

  login.on('GET /auth/webapi/seller/authorization', ({ session }) =>
    json({
      resultCode: 'SUCCESS',
      login: session !== undefined,
      seller: session !== undefined,
      needTwoFactor: false,
    }),
  )

  apis.on('GET /product/bruce/selleroffice/v1/main/login-seller', ({ session }) => {
    // A lost login shows here as status 400 with a message, whereas the authorization route above
    // answers normally with `login: false`.
    if (session === undefined) return json({ message: '로그인 정보가 없습니다.' }, 400)
    const { sellerNo, memberId, nickname } = session.account
    return json({ sellerNo: Number(sellerNo), memberId, sellerNickName: nickname })
  })

  /** The screens show data, so they lead to the second factor first. */
  office.on('GET /view/:screen', ({ session, params }) => {
    if (session === undefined) {
      // Leads back to the office's start after the login, not to the screen that was asked for.
      return redirect(`https://${login.host}${LOGIN_PATH}?returnURL=${encodeURIComponent(OFFICE)}`)
    }
    // The step to the second factor is a script in a normal page, so a client that doesn't run
    // scripts gets the screen's page and no redirect.
    const next = session.twoFactor ? `<script>location.href = '${OFFICE}${TWO_FACTOR_PATH}'</script>` : ''
    return html(
      page(
        '11번가 셀러오피스',
        `<h1>${escaped(session.account.nickname)}</h1><p>${params.screen}</p>${next}`,
      ),
    )
  })
  office.on('GET /html/main/adNewSellerPkgPrmtPopup.html', () => html(page('안내', '<h1>안내</h1>')))
  office.on(`GET ${TWO_FACTOR_PATH}`, () => html(twoFactorPage()))
  office.on<{ number?: string }>(`POST ${TWO_FACTOR_PATH}`, ({ session, body }) => {
    // Any six digits pass: `012345` does, `12345` and a missing number don't. A failure leaves the
    // flag set, so the seller can try again.
    if (session === undefined || !/^\d{6}$/.test(body.number ?? '')) {
      return html(twoFactorPage('인증번호를 다시 확인해 주세요.'))
    }
    session.twoFactor = false
    return redirect(`${OFFICE}/view/main`, 303)
  })
  return form
}
