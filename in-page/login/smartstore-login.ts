import type { CenterCredential, NaverLoginMethod } from '../../shared/account/center-credential'
import { type CenterLoginForm, formAt } from '../../shared/market/center-login-form'
import { sendingButton } from './sending-button'
import { typeInto } from './typing'

/** `elsewhere`: the page has gone on to another address. */
type Found = 'done' | 'missing' | 'elsewhere'

/** Fills the form for a person, unless it already contains something. */
export function fillEmptyForm(form: CenterLoginForm, { username, password }: CenterCredential): Found {
  if (!stands(form)) return 'elsewhere'
  const fields = fieldsOf(form)
  if (fields === undefined) return 'missing'
  if (fields.username.value !== '' || fields.password.value !== '') return 'done'
  typeInto(fields.username, username)
  typeInto(fields.password, password)
  return 'done'
}

/**
 * Fills the form so that it can be sent without a person. Fields that the browser has filled in correctly stay as they
 * are.
 */
export function fillForm(form: CenterLoginForm, { username, password }: CenterCredential): Found {
  if (!stands(form)) return 'elsewhere'
  const fields = fieldsOf(form)
  if (fields === undefined) return 'missing'
  if (fields.username.value === username && fields.password.value !== '') return 'done'
  if (fields.username.value !== username) typeInto(fields.username, username)
  if (fields.password.value !== password) typeInto(fields.password, password)
  return 'done'
}

/** Returns whether there was a filled form to send. The page may have loaded anew since it was filled in. */
export function submitForm(form: CenterLoginForm, method: NaverLoginMethod): boolean {
  const password = stands(form) ? fieldsOf(form)?.password : undefined
  if (!password?.value) return false
  const button =
    method === 'commerce'
      ? enabled(sendingButton(password))
      : // The page has three login buttons and shows one of them.
        find('#log\\.login, #loginBtn_column, #loginBtn_row', (each) => each.getClientRects().length > 0)
  button?.click()
  return button !== undefined
}

/** Switches from the center's own login to the login with a Naver ID, which opens in a popup. */
export function chooseNaverLogin(form: CenterLoginForm): boolean {
  if (!stands(form)) return false
  const button = find('button', ({ textContent }) =>
    /네이버\s*아이디로\s*로그인|\bnaver\b/i.test(textContent),
  )
  button?.click()
  return button !== undefined
}

const stands = (form: CenterLoginForm) => formAt([form], location) !== undefined

function fieldsOf(form: CenterLoginForm) {
  const username = document.querySelector(form.username)
  const password = document.querySelector(form.password)
  return username instanceof HTMLInputElement && password instanceof HTMLInputElement
    ? { username, password }
    : undefined
}

const enabled = (button: HTMLElement | undefined) => (button?.matches(':disabled') ? undefined : button)

const find = (selector: string, fits: (element: HTMLElement) => boolean) =>
  [...document.querySelectorAll<HTMLElement>(selector)].find(
    (element) => !element.matches(':disabled') && fits(element),
  )
