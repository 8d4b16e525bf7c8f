import type { KeyStore } from '../../platform/shell'

/** For tests. Reads only what it wrote under the same key, as long as it is there. */
export class FakeKeyStore implements KeyStore {
  readonly ready = Promise.resolve()
  key = 'first key'
  present = true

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
