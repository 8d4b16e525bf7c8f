import { addressOf } from '../market/center/page-address'

/* The hosts of 11번가: its login, the data of the seller office, and the office's own screens. */

/** All hosts get cookies of this domain. */
export const ST11_PARENT = '11st.co.kr'
export const LOGIN_HOST = `login.${ST11_PARENT}`
export const APIS_HOST = `apis.${ST11_PARENT}`
export const OFFICE_HOST = `soffice.${ST11_PARENT}`

export const LOGIN = `https://${LOGIN_HOST}`
export const APIS = `https://${APIS_HOST}`
/** The seller office. */
export const OFFICE = `https://${OFFICE_HOST}`

/** A page of the office that is almost empty. Hidden work runs on it. */
export const WORK_PAGE = `${OFFICE}/html/main/adNewSellerPkgPrmtPopup.html`

/** Where the office puts the files that it exports. As long as the host is not known for certain, any of the domain will do. */
export const FILE_HOST: string | undefined = undefined
export const FILE_DOMAIN = 'amazonaws.com'

/** Whether our requests and windows may go there: cookies must not travel in the clear, or to anybody else. */
export function isSt11Address(url: string): boolean {
  const { protocol, hostname } = addressOf(url)
  return protocol === 'https:' && [LOGIN_HOST, APIS_HOST, OFFICE_HOST].includes(hostname)
}
