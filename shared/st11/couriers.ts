import { centerCouriers } from '../orders/center-couriers'
import { courierKey } from '../orders/delivery-company'

/** As the seller office offers them. It takes a name only in this spelling. */
export const st11Couriers: readonly string[] = `
CJ대한통운
롯데택배
한진택배
우체국택배/등기
로젠택배
(주)국제
(주)팀프레시
ACI
ARGO
CU편의점택배
CVSnet편의점택배
DHL
DHL Global Mail
GTS로지스
HI택배
HY
IK 물류
JCLS
LG전자 본사설치
LTL
SB GLS
SLX택배
WIZWA
cway express
건영택배
경동택배
기타
나은물류
농협택배
대림통운
대신택배
더바오
두발히어로
든든택배
딜리래빗
딜리박스
로지스밸리택배
로지스파트너
롯데칠성
모든로지스
발렉스
벤더피아
브릿지 로지스
삼다수 가정배송
삼성전자 본사설치
서림물류
성훈 물류
세방택배
신세계까사
애니트랙
엘서비스
와이드테크
용마로지스
우리택배
원더스퀵
위니아딤채 본사설치
위니온로지스
이스트라
일양로지스
자이언트
제니엘시스템
지케이글로벌
천일택배
카카오T 당일배송
컬리넥스트마일
큐런택배
투데이
티에스지로지스
퍼레버택배
풀무원샘물
풀앳홈
프레시솔루션
핑퐁
한샘
한의사랑택배
합동택배
현대글로비스
홈이노베이션로지스
홈픽 오늘도착
홈픽택배
`
  .trim()
  .split('\n')

/** Returns 11번가's name of a courier, given by the code that we use, or nothing when it isn't certain. */
export function st11DeliveryCompany(code: string, names = st11Couriers): string | undefined {
  const key = courierKey(centerCouriers.find((courier) => courier.code === code)?.name ?? code)
  if (key === '') return undefined
  const same = names.filter((name) => courierKey(name) === key)
  // One name may list several services.
  const partly = names.filter((name) => name.split('/').some((part) => courierKey(part) === key))
  const found = same.length === 1 ? same : partly
  return found.length === 1 ? found[0] : undefined
}
