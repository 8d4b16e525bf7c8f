import { ownerclanTokenFile } from '../account/ownerclan-token-file'
import { OwnerclanClient } from '../ownerclan/client'
import { OwnerclanPartner } from '../ownerclan/partner'
import { OwnerclanVerification } from '../ownerclan/verification'
import type { AppContext } from './app-context'
import type { Account } from './open-account'

export type Ownerclan = ReturnType<typeof openOwnerclan>

/** The supplier. */
export function openOwnerclan({ shell: { keyStore }, clock, file, http }: AppContext, { api }: Account) {
  const tokens = ownerclanTokenFile({ file: file('ownerclan-tokens.bin'), keyStore })
  const client = new OwnerclanClient({ clock, http, storage: { ...tokens, ready: keyStore.ready } })
  const partner = new OwnerclanPartner({ register: (storeId) => api.registerOwnerclanPartner(storeId) })
  return {
    client,
    partner,
    verification: new OwnerclanVerification({ file: file('ownerclan-verification.json'), clock }),
    verifyLogin: client.verifyLogin,
    registerPartner: partner.registerAfterVerified,
  }
}
