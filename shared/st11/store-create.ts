/** Set to true in a release when 11번가 blocks our logins, because a new store could not be connected then. */
export const ST11_STORE_CREATE_PAUSED: boolean = false

export const ST11_STORE_CREATE_PAUSED_MESSAGE =
  '11번가 스토어 추가는 잠시 중단했습니다. 11번가가 접속을 차단해 새 스토어를 연결할 수 없습니다.'
