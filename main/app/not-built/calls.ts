import type { IpcResult } from '../../../shared/bridge-contract'
import { CodedError } from '../../base/errors'

/*
 * Answers the page for the parts of the application that do not stand yet. Whoever builds a call takes its name out of
 * the table and puts the work into ../works; the type check tells when one is in neither.
 */

export class NotBuiltError extends CodedError {
  override readonly publicCode = true
  constructor() {
    super('NOT_IMPLEMENTED', '아직 준비 중인 기능입니다.')
  }
}

const refuse = (): never => {
  throw new NotBuiltError()
}

const refuseRaw = async (): Promise<IpcResult<never>> => {
  const { code, message } = new NotBuiltError()
  return { ok: false, error: { code, message } }
}

export const notBuilt = {
  updates: calls('restart'),
  errorReports: calls(
    'begin',
    'pickReference',
    'clearReference',
    'preview',
    'send',
    'save',
    'copy',
    'discard',
    'reply',
  ),
  stores: calls(
    'tossTemplates',
    'saveTossTemplates',
    'searchTossAddress',
    'tossTemplateFormOptions',
    'createTossDeliveryTemplate',
    'createTossReturnTemplate',
    'st11Addresses',
    'saveSt11Addresses',
    'openSt11AddressBook',
    'createSt11SendCloseTemplate',
  ),
  inquiries: { ...calls('answered'), ...rawCalls('answerInquiry') },
  notifications: calls(
    'get',
    'refresh',
    'read',
    'readAll',
    'done',
    'retry',
    'dismiss',
    'open',
    'removeProduct',
  ),
  productRotate: calls('get'),
  actions: rawCalls(
    'confirmMarketOrders',
    'previewOwnerclanOrder',
    'placeOwnerclanOrder',
    'markSupplierOrdered',
    'unmarkSupplierOrdered',
    'linkOwnerclanOrders',
    'registerInvoices',
    'approveCancel',
    'handleReturn',
    'handleExchange',
    'previewProductDeletion',
    'deleteProducts',
    'deleteReviewedProducts',
    'addRandomProducts',
    'previewRandomProducts',
    'registerReviewedProducts',
    'registerByOwnerclanCodes',
    'testOwnerclanLogin',
  ),
  mcp: calls('status', 'connection', 'regenerateToken'),
  agent: calls('detect', 'setup', 'send', 'cancel', 'reset', 'confirmReply'),
}

function calls<Name extends string>(...names: Name[]) {
  return each(names, refuse)
}

function rawCalls<Name extends string>(...names: Name[]) {
  return each(names, refuseRaw)
}

function each<Name extends string, Work>(names: Name[], work: Work): Record<Name, Work> {
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it has exactly these names
  return Object.fromEntries(names.map((name) => [name, work])) as Record<Name, Work>
}
