import { createPublicKey, verify } from 'node:crypto'
import { signedText } from './signed-text.mjs'

/** One version for one kind of computer, as the release feed describes it. */
export interface Release {
  version: string
  /** The name of the package, beside the feed. */
  file: string
  size: number
  /** Of the package, in hexadecimal digits. */
  sha512: string
}

/** The name of this kind of computer in the feed: `win32-x64`. */
export const feedTarget = `${process.platform}-${process.arch}`

/**
 * Reads what the feed says of this kind of computer. Throws when none of our keys has signed it. `publicKeys` are
 * Ed25519 keys (SPKI, DER in base64).
 */
export function readRelease(text: string, publicKeys: readonly string[], target = feedTarget): Release {
  const { version, file, size, sha512, signature } = JSON.parse(text) ?? {}
  const isSound =
    /^\d+\.\d+\.\d+$/.test(version) &&
    // It becomes part of an address and of a path.
    /^[\w-][\w.-]*$/.test(file) &&
    Number.isSafeInteger(size) &&
    /^[0-9a-f]{128}$/.test(sha512)
  if (!isSound) throw new Error('The release feed is not one of ours')
  const release = { version, file, size, sha512 }
  const signed = Buffer.from(signedText(target, release))
  const isOurs = publicKeys.some((key) =>
    verify(
      null,
      signed,
      createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' }),
      Buffer.from(String(signature), 'base64'),
    ),
  )
  if (!isOurs) throw new Error('The release feed is not signed by us')
  return release
}

export function isNewer(version: string, current: string): boolean {
  const [a, b] = [version, current].map((text) => text.split('.').map(Number))
  const difference = a?.map((number, index) => number - (b?.[index] ?? 0)).find((one) => one !== 0)
  return difference !== undefined && difference > 0
}
