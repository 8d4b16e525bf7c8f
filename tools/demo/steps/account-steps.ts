/*
 * Checks the seller's session in three situations: a fresh sign-in, a restart, and a session that
 * the backend has ended. The calls run in the application's page, and each answer must name the
 * seller's email. The last two steps also count the sign-in requests at the backend, since the
 * email alone does not tell how the session came about.
 */
import { seller } from '../../../stand-ins/seed'
import type { Step } from './step'

interface Answer {
  ok: boolean
  data?: { email?: string; user?: { email: string } }
  error?: { message: string }
}

/**
 * The email may lie in data.user or directly in data, and the first is preferred. If it is not the
 * seller's, this throws with the answer's own message where there is one.
 */
function emailIn({ data, error }: Answer): string {
  const email = data?.user?.email ?? data?.email
  if (email !== seller.email) throw new Error(error?.message ?? `signed in as ${email}`)
  return email
}

export const accountSteps: readonly Step[] = [
  {
    name: 'signed-in',
    async run({ application }) {
      const account = `${JSON.stringify(seller.email)}, ${JSON.stringify(seller.password)}`
      return emailIn(await application.page<Answer>(`kovela.auth.signIn(${account}, true)`))
    },
  },
  {
    name: 'restored',
    async run(demo) {
      await demo.restart()
      // Counted after the restart, so only sign-ins sent while restoring make the step fail.
      const signIns = demo.standIns.backend.site.calls('POST /user/sign-in').length
      const email = emailIn(await demo.application.page<Answer>('kovela.auth.restore()'))
      if (demo.standIns.backend.site.calls('POST /user/sign-in').length > signIns) {
        throw new Error('The saved session was not used')
      }
      return email
    },
  },
  {
    name: 'session-renewed',
    async run({ application, standIns }) {
      const signIns = () => standIns.backend.site.calls('POST /user/sign-in').length
      const before = signIns()
      // The answer of the first call below is ignored, and only the second must name the seller.
      standIns.backend.trigger('end-sessions')
      // The first call after the end of the session fails, this one or one of the application's own.
      await application.page('kovela.auth.profile()')
      const email = emailIn(await application.page<Answer>('kovela.auth.profile()'))
      // Exactly one new sign-in is right: with 4 before, only 5 passes. None would mean that the
      // old session still held, two that it was renewed twice.
      if (signIns() !== before + 1) throw new Error(`Signed in ${signIns() - before} times`)
      return email
    },
  },
]
