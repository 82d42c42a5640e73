import { generateKeyPairSync, sign, X509Certificate, type KeyObject } from 'node:crypto'

const DAY = 86_400_000
const OID = {
  commonName: '550403',
  basicConstraints: '551d13',
  subjectAltName: '551d11',
  ecdsaWithSha256: '2a8648ce3d040302',
}

/** A new authority and its certificate for these hosts, as PEM. Written by hand: Node can read X.509 but not issue it. */
export function testCertificates(hosts: string[]) {
  const authority = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const server = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const issue = (serial: number, subject: string, key: KeyObject, extension: Buffer) => {
    const algorithm = sequence(oid(OID.ecdsaWithSha256))
    const content = sequence(
      der(0xa0, integer(2)), // version 3
      integer(serial),
      algorithm,
      name('Test authority'),
      sequence(time(Date.now() - DAY), time(Date.now() + DAY)),
      name(subject),
      key.export({ type: 'spki', format: 'der' }),
      der(0xa3, sequence(extension)),
    )
    const signature = der(0x03, Buffer.of(0), sign('sha256', content, authority.privateKey))
    return new X509Certificate(sequence(content, algorithm, signature)).toString()
  }
  const isAuthority = extension(OID.basicConstraints, sequence(der(0x01, Buffer.of(0xff))))
  const hostNames = extension(
    OID.subjectAltName,
    sequence(...hosts.map((host) => der(0x82, Buffer.from(host)))),
  )
  return {
    ca: issue(1, 'Test authority', authority.publicKey, isAuthority),
    cert: issue(2, 'Test vendors', server.publicKey, hostNames),
    key: server.privateKey.export({ type: 'pkcs8', format: 'pem' }),
  }
}

function der(tag: number, ...parts: Buffer[]) {
  const content = Buffer.concat(parts)
  const { length } = content
  const longForm = length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.of(tag, ...(length < 0x80 ? [length] : longForm)), content])
}

const sequence = (...parts: Buffer[]) => der(0x30, ...parts)
const integer = (value: number) => der(0x02, Buffer.of(value))
const oid = (hex: string) => der(0x06, Buffer.from(hex, 'hex'))
const extension = (id: string, value: Buffer) => sequence(oid(id), der(0x04, value))
const name = (text: string) =>
  sequence(der(0x31, sequence(oid(OID.commonName), der(0x0c, Buffer.from(text)))))
const time = (ms: number) =>
  der(0x17, Buffer.from(`${new Date(ms).toISOString().replace(/\D/g, '').slice(2, 14)}Z`))
