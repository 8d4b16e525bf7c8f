/** Set to true in a release when 11번가 blocks our connections, because no product could be registered then. */
export const ST11_REGISTER_PAUSED: boolean = false

export const ST11_REGISTER_PAUSED_MESSAGE =
  '11번가 상품 등록은 잠시 중단했습니다. 11번가가 접속을 차단해 상품을 등록할 수 없습니다.'
