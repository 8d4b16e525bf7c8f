import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { json, Site, text } from '../server'

/** A program for Node in place of a package: it waits for the end of the application, and notes how it was installed. */
const PACKAGE = `
import { writeFileSync } from 'node:fs'
const [form, pid] = process.argv.slice(2)
const wait = () => {
  try {
    process.kill(Number(pid), 0)
    setTimeout(wait, 50)
  } catch {
    writeFileSync(import.meta.filename + '.installed', form)
  }
}
wait()
`

/** The release feed, with one version that is newer than any other. */
export function standInUpdates() {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const site = new Site('updates.kovela.example')
  const release = {
    version: '99.0.0',
    file: 'kovela-99.0.0.mjs',
    size: Buffer.byteLength(PACKAGE),
    sha512: createHash('sha512').update(PACKAGE).digest('hex'),
  }
  site.on('GET /:target.json', ({ params: { target } }) => {
    const { version, file, size, sha512 } = release
    const signed = Buffer.from([target, version, file, size, sha512].join('\n'))
    return json({ ...release, signature: sign(null, signed, privateKey).toString('base64') })
  })
  site.on(`GET /${release.file}`, () => text(PACKAGE))
  return {
    site,
    release,
    /** Has to be handed to the application, which trusts only feeds that this key has signed. */
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
  }
}
