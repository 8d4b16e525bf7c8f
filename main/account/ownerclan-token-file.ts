import type { KeyStore } from '../../platform/shell'
import { isRecord } from '../../shared/base/checks'
import { readStateBytes, writeStateBytes } from '../base/state-file'

/** By account key. Whoever loads them examines each entry. */
export type OwnerclanTokenMap = Record<string, { token: string; expiresAt: number }>

export interface OwnerclanTokenStorage {
  load(): Record<string, unknown>
  save(entries: OwnerclanTokenMap): void
}

/** Keeps the supplier's tokens between two runs. They can be had anew, so a file that cannot be read is simply replaced. */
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
