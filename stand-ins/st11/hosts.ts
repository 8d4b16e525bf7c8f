/** Cookies of this domain are sent to all hosts. */
export const ST11_PARENT = '11st.co.kr'
export const LOGIN_HOST = `login.${ST11_PARENT}`
export const APIS_HOST = `apis.${ST11_PARENT}`
export const OFFICE_HOST = `soffice.${ST11_PARENT}`

/** Where exported files lie. */
export const FILE_HOST = 'st11-exports.s3.amazonaws.com'

export const OFFICE = `https://${OFFICE_HOST}`
export const LOGIN_PATH = '/auth/front/selleroffice/login.tmall'
export const TWO_FACTOR_PATH = '/jsp/auth/twoFactorAuth.jsp'
