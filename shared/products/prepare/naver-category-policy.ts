import { CERT_REQUIRED_CATEGORY_IDS } from './data/cert-required'

const certRequired = new Set(CERT_REQUIRED_CATEGORY_IDS.trim().split(/\s+/))

/** Products of these categories cannot be listed without a certificate. */
export const NAVER_CERT_REQUIRED_CATEGORY_IDS: ReadonlySet<string> = certRequired

export const addCertRequiredCategory = (categoryId: string) => void certRequired.add(categoryId)

/** Nobody knows whether these need a certificate, so nothing is listed in them. */
export const NAVER_UNVERIFIED_CATEGORY_IDS: ReadonlySet<string> = new Set()
