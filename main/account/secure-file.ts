import { readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { KeyStore } from '../../platform/shell'
import { CodedError } from '../base/errors'
import { type Reading, moveAside, readStateBytes, writeStateBytes } from '../base/state-file'

const MARK = 'undecryptable'
const KEPT = 3

/**
 * To be called right before a file is replaced: what fails the check is moved aside, because its key may come back.
 * Answers whether the file may be replaced now. When not, it holds something that could be neither judged nor moved.
 */
export function preserveUndecryptable(
  file: string,
  canDecrypt: (bytes: Uint8Array) => boolean,
  now: number,
): boolean {
  const reading = readStateBytes(file, canDecrypt)
  if (reading.state === 'read' && reading.content) return true
  return mayReplace(file, reading.state === 'read' ? 'damaged' : reading.state, now)
}

function mayReplace(file: string, state: Reading<unknown>['state'], now: number): boolean {
  if (state !== 'damaged') return state !== 'unreadable'
  try {
    moveAside(file, now, MARK)
  } catch {
    return false
  }
  forgetOldCopies(file)
  return true
}

function forgetOldCopies(file: string) {
  const folder = dirname(file)
  try {
    const copies = readdirSync(folder).filter((name) => name.startsWith(`${basename(file)}.${MARK}-`))
    for (const name of copies.toSorted().slice(0, -KEPT)) rmSync(join(folder, name), { force: true })
  } catch {
    // One copy too many does no harm.
  }
}

interface SecureFileDeps {
  file: string
  keyStore: Pick<KeyStore, 'encrypt' | 'decrypt'>
  now: () => number
}

/** A text that only this computer's key store can read. */
export class SecureFile {
  constructor(private readonly deps: SecureFileDeps) {}

  read(): Reading<string> {
    const { file, keyStore } = this.deps
    return readStateBytes(file, (bytes) => keyStore.decrypt(bytes))
  }

  /**
   * Replaces the text by what `change` makes of it; it gets none when there is none that can be read. Throws when the
   * file keeps what it held.
   */
  replace(change: (present: string | undefined) => string) {
    const { file, keyStore, now } = this.deps
    // One reading decides both: what the new text begins from, and what becomes of the old file.
    const reading = this.read()
    // Made first: a key store that fails just now must not cost the file its name.
    const next = keyStore.encrypt(change(reading.state === 'read' ? reading.content : undefined))
    if (!mayReplace(file, reading.state, now())) {
      throw new CodedError('SECRETS_KEPT', 'What the file holds could be neither read nor moved aside', {
        cause: 'error' in reading ? reading.error : undefined,
      })
    }
    writeStateBytes(file, next)
  }

  remove() {
    rmSync(this.deps.file, { force: true })
  }
}
