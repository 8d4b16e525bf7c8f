import { readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { KeyStore } from '../../platform/shell'
import { CodedError } from '../base/errors'
import { type Reading, moveAside, readStateBytes, writeStateBytes } from '../base/state-file'

const MARK = 'undecryptable'
const KEPT = 3

/** Content that cannot be decrypted is moved aside, because its key may come back. */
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
    // An old copy that could not be deleted does no harm.
  }
}

/** A secret is there and cannot be read now. Nobody must take that for an answer: it may be there again in a minute. */
export class SecretUnreadError extends CodedError {
  override readonly publicCode = true

  constructor() {
    super('SECRET_UNREAD', '저장된 로그인 정보를 읽지 못했습니다. 잠시 후 다시 시도합니다.')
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
   * Replaces the text by the result of `change`, which gets undefined when there is no readable text. Throws when the
   * file could not be replaced.
   */
  replace(change: (present: string | undefined) => string) {
    const { file, keyStore, now } = this.deps
    // Read once: `change` and the decision about the old file must see the same content.
    const reading = this.read()
    // Encrypted first: if the key store fails now, the old file must not have been moved aside.
    const next = keyStore.encrypt(change(reading.state === 'read' ? reading.content : undefined))
    if (!mayReplace(file, reading.state, now())) {
      throw new CodedError('SECRETS_KEPT', 'What the file holds could be neither read nor moved aside', {
        cause: 'error' in reading ? reading.error : undefined,
      })
    }
    // A power failure must leave the old content or the new.
    writeStateBytes(file, next, { flush: true, flushFolder: true })
  }

  remove() {
    rmSync(this.deps.file, { force: true })
  }
}
