import type { CenterCredential } from '../../shared/account/center-credential'
import { type CenterLoginForm, formAt } from '../../shared/market/center-login-form'
import { typeInto } from './typing'

/** A login form with its button. */
export interface AccountLoginForm extends CenterLoginForm {
  submit: string
  /** A box that is ticked for whoever has the form filled in. */
  remember?: string
}

/** Marks a document whose form was filled in once. */
const FILLED = '__kovelaAutofilled'

/**
 * Fills in the saved account, and returns whether the form was there. For a person it does so once in each document,
 * and not over a password: what they correct stays. A hidden login also replaces another account's name.
 */
export function fillAccount(form: AccountLoginForm, hidden: boolean, saved?: CenterCredential): boolean {
  const fields =
    formAt([form], location) && [form.username, form.password].map((field) => document.querySelector(field))
  const [name, secret] = fields ?? []
  if (!(name instanceof HTMLInputElement) || !(secret instanceof HTMLInputElement)) return false
  if (saved === undefined || (!hidden && Reflect.has(globalThis, FILLED))) return true
  Reflect.set(globalThis, FILLED, true)
  tick(form.remember)
  const { username, password } = saved
  if (secret.value !== '' && (!hidden || name.value === username)) return true
  if (name.value !== username) typeInto(name, username)
  if (secret.value !== password) typeInto(secret, password)
  return true
}

function tick(selector = '') {
  const box = selector === '' ? null : document.querySelector(selector)
  if (box instanceof HTMLInputElement && !box.checked) box.click()
}

/** Returns whether there was a filled form to send. The page may have loaded anew since it was filled in. */
export function submitAccount(form: AccountLoginForm): boolean {
  const button = formAt([form], location) && document.querySelector<HTMLElement>(form.submit)
  const secret = document.querySelector(form.password)
  const isFilled = secret instanceof HTMLInputElement && secret.value !== ''
  if (!isFilled || !button || button.matches(':disabled')) return false
  button.click()
  return true
}
