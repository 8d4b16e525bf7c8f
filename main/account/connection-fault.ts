import { codeOf } from '../base/errors'

const WRONG_TIME = ['CERT_HAS_EXPIRED', 'CERT_NOT_YET_VALID']
const CERTIFICATE =
  /^(UNABLE_TO_(GET_ISSUER|VERIFY|DECRYPT|DECODE)_|DEPTH_ZERO_SELF_SIGNED_CERT|SELF_SIGNED_CERT|CERT_|INVALID_CA|ERR_TLS_CERT_)/

/**
 * What stands between this computer and our servers, in words for the seller. Undefined when it may be the network itself.
 * `proxy`: the one in the system's settings. Browsers use it, and we don't.
 */
export function connectionFault(error: unknown, proxy: string | undefined): string | undefined {
  const code = codeOf(error) ?? ''
  if (WRONG_TIME.includes(code)) {
    return '보안 인증서의 유효 기간이 맞지 않습니다. 이 PC의 날짜와 시간을 확인하세요.'
  }
  if (CERTIFICATE.test(code)) {
    return `보안 프로그램이나 회사 네트워크가 바꾼 인증서를 믿을 수 없습니다(${code}). 그 프로그램의 인증서를 이 PC에 설치하거나, 암호화 통신 검사에서 코벨라를 제외하세요.`
  }
  return proxy === undefined
    ? undefined
    : `이 PC의 인터넷은 프록시(${proxy})를 거치는데, 코벨라는 프록시를 쓰지 않습니다. 네트워크 담당자에게 코벨라의 직접 연결을 허용해 달라고 하세요.`
}
