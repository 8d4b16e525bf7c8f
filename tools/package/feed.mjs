// Signs packages for the release feed: `node tools/package/feed.mjs <private key (PEM)> <package> …`. Writes a file for
// each kind of computer beside the packages; both go to the folder that KOVELA_UPDATE_FEED names.
import { createHash, createPrivateKey, sign } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { signedText } from '../../platform/desktop/updates/signed-text.mjs'

const targets = [
  [/^kovela-([\d.]+)-setup\.exe$/, 'win32-x64'],
  [/^kovela_([\d.]+)_amd64\.deb$/, 'linux-x64'],
  [/^kovela-([\d.]+)-mac-arm64\.zip$/, 'darwin-arm64'],
  [/^kovela-([\d.]+)-mac-x64\.zip$/, 'darwin-x64'],
]

/** Writes what the feed says of this package. Returns the path of that file. */
export function signPackage(path, privateKey) {
  const file = basename(path)
  const [pattern, target] = targets.find(([pattern]) => pattern.test(file)) ?? []
  if (target === undefined) throw new Error(`${file} is not the name of a package`)
  const bytes = readFileSync(path)
  const release = {
    version: pattern.exec(file)[1],
    file,
    size: bytes.length,
    sha512: createHash('sha512').update(bytes).digest('hex'),
  }
  const signature = sign(null, Buffer.from(signedText(target, release)), privateKey).toString('base64')
  const feed = join(dirname(path), `${target}.json`)
  writeFileSync(feed, JSON.stringify({ ...release, signature }))
  return feed
}

if (process.argv[1] === import.meta.filename) {
  const [key, ...packages] = process.argv.slice(2)
  for (const path of packages) console.log(signPackage(path, createPrivateKey(readFileSync(key))))
}
