import type { Application } from '../application'
import { PATIENCE_MS, until } from '../until'
import type { Demo } from './steps/step'

/* What a person does in the application's page, and in the windows that show marketplaces. */

/** Waits in the page until it shows this text. */
export const sees = (application: Application, text: string) =>
  application.page(`new Promise((resolve, reject) => {
    const end = Date.now() + ${PATIENCE_MS}
    const look = () => {
      if (document.body.innerText.includes(${JSON.stringify(text)})) resolve()
      else if (Date.now() > end) reject(new Error(${JSON.stringify(text)} + ' is not in: ' + document.body.innerText))
      else setTimeout(look, 30)
    }
    look()
  })`)

/** Clicks the button with this text, once there is one. */
export const press = (application: Application, text: string) =>
  until(async () => (await application.page(clickOn(text))) === true, `a button ${text}`)

/** Opens a page by its entry in the menu, which may also show a number. */
export const openPage = (application: Application, title: string) =>
  application.page(`document.querySelector('.nav-item[title^="${title}"]').click()`)

/** Runs the script in the latest window that shows a marketplace, again and again until it returns true. */
export const inMarketWindow = ({ application }: Pick<Demo, 'application'>, script: string) =>
  until(async () => {
    try {
      return (await application.ask('market.run', { script })) === true
    } catch (error) {
      if (application.hasEnded) throw error
      // The window is not open yet, or is loading another page.
      return false
    }
  }, script)

/** Behind an open dialog nobody can press anything. */
export const clickOn = (text: string) =>
  `(() => { const place = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document
    const button = [...place.querySelectorAll('button')].find((button) =>
    !button.disabled && button.textContent.trim() === ${JSON.stringify(text)})
    button?.click()
    return button !== undefined })()`

/** Types into the field of this name. */
export const typeInto = (name: string, text: string) =>
  `(() => { const field = document.querySelector('[name=${name}]')
    if (field === null) return false
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, ${JSON.stringify(text)})
    field.dispatchEvent(new Event('input', { bubbles: true }))
    return true })()`

/** Has the board list only what this text finds. */
export const searchFor = (text: string) =>
  `(() => { const field = document.querySelector('[aria-label="주문 검색"]')
    field.value = ${JSON.stringify(text)}
    field.dispatchEvent(new Event('input', { bubbles: true })) })()`
