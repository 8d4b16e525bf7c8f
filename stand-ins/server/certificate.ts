import { DAY } from '../../shared/base/time'
import { X509Certificate, createHash } from 'node:crypto'
import { generate } from 'selfsigned'

interface Certificate {
  key: string
  /** Self-signed: a client that trusts only this certificate can reach the stand-ins and nothing else. */
  certificate: string
  /** SHA-256 of its public key in base64, by which a browser can be told to accept it. */
  certificateHash: string
}

export async function makeCertificate(hosts: readonly string[]): Promise<Certificate> {
  const made = await generate([{ name: 'commonName', value: 'stand-ins' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate: new Date(Date.now() - DAY),
    notAfterDate: new Date(Date.now() + 365 * DAY),
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      { name: 'keyUsage', digitalSignature: true, keyCertSign: true, critical: true },
      { name: 'extKeyUsage', serverAuth: true },
      {
        name: 'subjectAltName',
        altNames: [...hosts.map((value) => ({ type: 2 as const, value })), { type: 7, ip: '127.0.0.1' }],
      },
    ],
  })
  const publicKey = new X509Certificate(made.cert).publicKey.export({ type: 'spki', format: 'der' })
  return {
    key: made.private,
    certificate: made.cert,
    certificateHash: createHash('sha256').update(publicKey).digest('base64'),
  }
}
