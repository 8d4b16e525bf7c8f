import { call, event } from './define'

export interface KakaoStatus {
  available: boolean
}

export const kakao = {
  status: call<() => KakaoStatus>([]),
  onUpdated: event<KakaoStatus>('kakao:updated'),
}
