import type { KeyStore } from '../../platform/shell'
import { Emitter } from '../base/events'

/** For tests. Reads only what it wrote under the same key, as long as it is there. */
export class FakeKeyStore implements KeyStore {
  readonly ready = Promise.resolve()
  key = 'first key'
  present = true
  readonly #found = new Emitter()
  readonly onFound = this.#found.on

  /** It was locked, and a person has opened it. */
  open() {
    this.present = true
    this.#found.emit()
  }

  available(): boolean {
    return this.present
  }

  encrypt(text: string): Uint8Array {
    return Buffer.from(`${this.key}\n${text}`).toReversed()
  }

  decrypt(bytes: Uint8Array): string {
    const [key, ...text] = Buffer.from(bytes.toReversed()).toString().split('\n')
    if (!this.present || key !== this.key) throw new Error('Not readable with this key')
    return text.join('\n')
  }
}
