/** No e-mail address is longer. Without these limits a long text would take minutes. */
const EMAIL = /[a-z0-9._%+-]{1,64}@[a-z0-9.-]{1,255}\.[a-z]{2,}/gi
/** With the country code the leading 0 is left out: 010-1234-5678, +82 10-1234-5678. */
const PHONE = /(?:\+82[ -]?0?|0)[0-9]{1,2}[ -]?[0-9]{3,4}[ -]?[0-9]{4}/g
const LONG_NUMBER = /[0-9]{9,}/g

/** Removes personal data from a text: e-mail addresses, phone numbers, long numbers. */
export function sanitize(text: string, max = 500): string {
  return text
    .replace(EMAIL, '[이메일 삭제]')
    .replace(PHONE, '[전화 삭제]')
    .replace(LONG_NUMBER, '[번호 삭제]')
    .slice(0, max)
}
