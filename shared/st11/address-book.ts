import type { St11DeliverySetting } from '../account/settings-record'

/** An address of the seller office. */
export interface St11Address {
  /** Its number there. */
  seq: number
  /** The address itself for one without a name. */
  name: string
  address: string
  isDefault: boolean
  recipient?: string
  tel1?: string
  tel2?: string
}

/** Tells buyers within how many days goods are sent. */
export interface St11SendCloseTemplate {
  prdInfoTmpltNo: number
  prdInfoTmpltNm: string
  /** `01` for all orders alike, `03` in the order in which they came. */
  sendCloseClfCd?: string
  /** In days. */
  sendCompletionTerm?: number
}

export interface St11AddressBookView {
  outbound: St11Address[]
  inbound: St11Address[]
  sendCloseTemplates: St11SendCloseTemplate[]
  /** What the seller chose for this store, or a proposal. Missing parts are 0. */
  selection: St11DeliverySetting
  /** What the seller office charges by default. */
  fees: Pick<St11DeliverySetting, 'returnFee' | 'exchangeFee'>
}

/** The file with which products are registered is refused with such a template. */
export const st11ExcelTemplateRejected = ({
  sendCloseClfCd,
  sendCompletionTerm = 0,
}: St11SendCloseTemplate): boolean => sendCloseClfCd === '01' && sendCompletionTerm > 2
