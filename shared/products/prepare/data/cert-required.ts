/**
 * SmartStore categories whose products need a safety certificate. The list is not complete: in other categories the
 * center itself refuses what lacks one.
 */
export const CERT_REQUIRED_CATEGORY_IDS =
  '50000151 50000221 50002648 50002671 50003338 50004137 50006098 50024679'
