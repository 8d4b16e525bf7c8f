/*
 * Wires up the work that the application does without being asked and returns the object that
 * follows sign-in and sign-out. That object comes first, because its `signedIn` decides what the
 * wake handling and the timers may do. All parts share the same `services` object and the same
 * lease, and what must be stopped at the end is handed to `ends`.
 */
import { governor } from '../../market/market-governor'
import type { AppContext } from '../app-context'
import type { Account } from '../open-account'
import type { Stores } from '../open-stores'
import { afterCollection } from './after-collection'
import { DiagnosticsPublisher } from './diagnostics-publisher'
import { returnLease } from './lease-return'
import { maintain } from './maintenance'
import { SignedInLife } from './signed-in'
import { startTimers } from './timers'
import { Wake } from './wake'

/** What the application does by itself, from a sign-in to a sign-out, after sleep, and at the end. */
export function openLife(
  { shell, line, clock, diagnostics, emit, services, ends }: AppContext,
  { api, lease, settingsSync }: Account,
  { list, smartstore, center, orders, inquiries, logins }: Stores,
  showManualTasks: (count: number) => void,
): SignedInLife {
  const { loginContinue } = logins
  const life = new SignedInLife({
    installed: line.asInstalled,
    governor,
    lease,
    collectors: [orders, inquiries],
    services,
    settingsSync,
    stores: list,
    loginContinue,
    visit: () => api.visit(),
    showManualTasks,
  })
  // The stop is started but not waited for, and its result is discarded.
  ends.add(() => void life.stop())
  const { signedIn } = life

  shell.app.onBeforeQuit(returnLease({ clock, lease }), { first: true })

  const wake = new Wake({
    clock,
    power: shell.power,
    online: () => shell.online(),
    signedIn,
    lease,
    orders,
    inquiries,
    services,
    settingsSync,
    loginContinue,
    forgetLoginChecks: smartstore.invalidateLoginChecks,
  })
  diagnostics.setConnectivity(wake)
  const publisher = new DiagnosticsPublisher({
    clock,
    diagnostics,
    services,
    show: (snapshot) => emit('diagnostics', 'onUpdated', snapshot),
  })
  // Asked at each use, since the lease can pass to another computer while the application runs.
  const automationOwner = () => lease.automationOwner()
  const storeIds = () => list.knownStores().map(({ storeId }) => storeId)
  const { access, selfCheck } = center
  ends.add(
    () => wake.stop(),
    () => {
      // Read when the end comes, not when this is set up, so the services present at that moment
      // are stopped. Each of them may be missing.
      const { autoCancel, autoOrder, autoInvoice } = services
      for (const automation of [autoCancel, autoOrder, autoInvoice]) automation?.stop()
    },
    () => publisher.stop(),
    orders.onCollected(afterCollection({ automationOwner, services, loginContinue })),
    startTimers(clock, {
      // The sign-in is checked here for the logins. `maintain` gets the function instead, because
      // part of its work is also done while nobody is signed in.
      logins: () => signedIn() && loginContinue.check('tick').catch(() => {}),
      maintenance: () =>
        maintain({ signedIn, services, diagnostics, governor, storeIds, smartstore, access, selfCheck }),
    }),
  )
  return life
}
