import type { KeyStore } from '../../platform/shell'
import { isRecord } from '../../shared/base/checks'
import { readStateBytes, writeStateBytes } from '../base/state-file'

/** By account key. Not validated: whoever loads them checks each entry. */
type OwnerclanTokenMap = Record<string, { token: string; expiresAt: number }>

interface OwnerclanTokenStorage {
  load(): Record<string, unknown>
  save(entries: OwnerclanTokenMap): void
}

/** Keeps the supplier's tokens between runs. A damaged file is replaced, because a login gives new tokens. */
export function ownerclanTokenFile({
  file,
  keyStore,
}: {
  file: string
  keyStore: KeyStore
}): OwnerclanTokenStorage {
  return {
    load() {
      if (!keyStore.available()) return {}
      const reading = readStateBytes(file, (bytes): unknown => JSON.parse(keyStore.decrypt(bytes)))
      return reading.state === 'read' && isRecord(reading.content) ? reading.content : {}
    },
    save(entries) {
      if (keyStore.available()) writeStateBytes(file, keyStore.encrypt(JSON.stringify(entries)))
    },
  }
}
