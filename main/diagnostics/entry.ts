/*
 * Turns what a caller logs into the entry that is kept, by shortening or masking field by field.
 * Optional fields are spread in conditionally, so an absent one leaves no key behind. The request
 * is reduced separately by `httpOf`, which can also be used without a whole entry.
 */
import type { DiagLogEntry, DiagLogInput } from '../../shared/diagnostics/log-record'
import { sanitize } from './sanitize'

/** Makes the log entry: personal data is masked, long texts are cut, and empty fields are left out. */
export function logEntryOf(
  input: DiagLogInput,
  ts: number,
  centerAssets: ReadonlyMap<string, string>,
): DiagLogEntry {
  // An asset named by the caller wins over the list of all known ones. Outside `smartstore` the
  // list is an empty text, and the field is then left out.
  const centerAsset = sanitize(input.centerAsset ?? assetsFor(input.area, centerAssets), 200)
  const http = httpOf(input.http)
  return {
    ts,
    level: input.level,
    area: sanitize(input.area, 80),
    operation: sanitize(input.operation, 80),
    code: sanitize(input.code, 80),
    message: sanitize(input.message),
    ...(input.storeId !== undefined && { storeTail: storeTail(input.storeId) }),
    ...(input.ref !== undefined && { ref: input.ref.replaceAll(/[^0-9]/g, '').slice(-4) }),
    ...(http && { http }),
    ...(input.shape !== undefined && { shape: input.shape.slice(0, 2000) }),
    ...(input.expected !== undefined && { expected: sanitize(input.expected, 300) }),
    ...(input.errorCode !== undefined && { errorCode: sanitize(input.errorCode, 80) }),
    ...(centerAsset !== '' && { centerAsset }),
    ...(Number.isFinite(input.durationMs) && { durationMs: Math.max(0, input.durationMs ?? 0) }),
  }
}

/**
 * Cuts first and cleans afterwards, so the result can be shorter than four characters: `shop1.23`
 * gives `1.23` and then `123`.
 */
const storeTail = (storeId: string) => storeId.slice(-4).replaceAll(/[^A-Za-z0-9_-]/g, '')

const assetsFor = (area: string, assets: ReadonlyMap<string, string>) =>
  area === 'smartstore' ? [...assets].map(([name, version]) => `${name}:${version}`).join(',') : ''

/** Empty fields are left out, because the backend refuses reports with an empty path. */
export function httpOf({
  method = '',
  path = '',
  status,
}: NonNullable<DiagLogInput['http']> = {}): DiagLogEntry['http'] {
  // `/orders/12345678?page=2` becomes `/orders/:id` before it is sanitized. Numbers of up to four
  // digits stay, so `/v2/orders` is still recognizable.
  const shownPath = sanitize(path.replace(/[?#].*$/s, '').replaceAll(/[0-9]{5,}/g, ':id'), 200)
  const http = {
    ...(method !== '' && { method: method.slice(0, 10) }),
    ...(shownPath !== '' && { path: shownPath }),
    ...(status !== undefined && { status }),
  }
  // Returns undefined instead of an empty object, so that `logEntryOf` leaves out `http`
  // altogether.
  return Object.keys(http).length > 0 ? http : undefined
}
