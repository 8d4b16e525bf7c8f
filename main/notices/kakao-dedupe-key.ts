import { createHash } from 'node:crypto'
import type { KakaoEventName } from '../../shared/notices/kakao-event'

/** The same for the same facts, also after a restart, so that nobody is told twice. */
export function kakaoDedupeKey(
  storeId: string,
  event: KakaoEventName,
  identities: readonly string[],
): string {
  const facts = JSON.stringify([storeId, event, identities.toSorted()])
  return `kakao:${createHash('sha256').update(facts).digest('hex')}`
}
