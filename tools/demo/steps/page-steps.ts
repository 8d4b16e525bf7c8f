import { seller } from '../../../stand-ins/seed'
import { until } from '../../until'
import { press, sees } from '../page-actions'
import type { Application } from '../../application'
import type { Step } from './step'

/** E-mail, password, name and phone of a seller without an account. */
const newcomer = ['newcomer@example.com', 'newcomer-1!', '새내기', '010-0000-5678']

/** A picture must not show a dialog half-way through its animation. */
const standsStill = (application: Application) =>
  application.page('Promise.all(document.getAnimations().map((one) => one.finished))')

export const pageSteps: readonly Step[] = [
  {
    name: 'signed-up',
    async run({ launch, picture }) {
      const application = launch('newcomer')
      await application.waitFor('page-shown')
      await sees(application, '회원가입')
      await press(application, '회원가입')
      await application.page(`{
        const fields = document.querySelectorAll('form input')
        for (const [index, value] of ${JSON.stringify(newcomer)}.entries()) fields[index].value = value
        fields[0].form.requestSubmit()
      }`)
      await sees(application, '자동으로 실행할까요?')
      await press(application, '확인')
      await sees(application, '스토어 추가 시작')
      await standsStill(application)
      await picture('signed-up', application)
      const name = await application.page<string>(`document.querySelector('.user-menu').innerText.trim()`)
      await application.quit()
      return name
    },
  },
  {
    name: 'first-start-guided',
    async run({ launch, picture }) {
      const application = launch('first-start', { arguments: [] })
      await application.waitFor('page-shown')
      await sees(application, '회원가입')
      await application.page(`{
        const fields = document.querySelectorAll('form input')
        for (const [index, value] of ${JSON.stringify([seller.email, seller.password])}.entries()) {
          fields[index].value = value
        }
        fields[0].form.requestSubmit()
      }`)
      await sees(application, '자동으로 실행할까요?')
      const isTold = `document.querySelector('.todo-button:not([hidden])') !== null`
      await until(() => application.page<boolean>(isTold), 'the open steps are known, behind the question')
      await press(application, '확인')
      const next = `document.querySelector('.notification-centre:not([hidden]) .setup-steps .filled')?.ariaLabel`
      let step: string | undefined
      const isShown = async () => (step = await application.page<string | undefined>(next)) !== undefined
      await until(isShown, 'the next step is shown')
      await standsStill(application)
      await picture('first-start', application)
      await application.quit()
      return String(step)
    },
  },
]
