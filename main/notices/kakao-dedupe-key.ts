import { createHash } from 'node:crypto'
import type { KakaoEventName } from '../../shared/notices/kakao-event'

/** Returns the same key for the same facts, even after a restart, so that nobody gets a message twice. */
export function kakaoDedupeKey(
  storeId: string,
  event: KakaoEventName,
  identities: readonly string[],
): string {
  const facts = JSON.stringify([storeId, event, identities.toSorted()])
  return `kakao:${createHash('sha256').update(facts).digest('hex')}`
}
