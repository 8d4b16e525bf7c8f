export const CENTER_HOST = 'shopping-seller.toss.im'
export const API_HOST = 'api-public.toss.im'
export const MERCHANT_API_HOST = 'api-merchant.toss.im'
/** Checks identities for many web sites, and belongs to none of them. */
export const IDENTITY_HOST = 'identity-check.example'

/** Cookies of this domain are sent to all hosts of Toss. */
export const TOSS_PARENT = 'toss.im'

export const CENTER = `https://${CENTER_HOST}`
export const API = `https://${API_HOST}/api-public`

/** Where pictures and exported files lie. Nobody logs in there: the addresses are their own permission. */
export const FILES_HOST = 'shopping-files.toss-storage.example'
export const FILES = `https://${FILES_HOST}`

/** The files of the center's own pages, which are the same for everybody. */
export const STATIC_HOST = 'static.toss.im'
