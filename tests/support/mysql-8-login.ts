// Plays the login of MySQL 8 and later, which the test servers have not: the server knows no account yet, and
// so wants the password itself, over TLS or under a key of its own.
import { generateKeyPairSync, privateDecrypt } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { TLSSocket } from 'node:tls'
import { servers } from './servers'

/**
 * Twenty bytes, which the greeting sends in pieces of 8 and 12. The client also mixes them into a
 * password that it sends under the key, so `greet` needs the same bytes again to read it.
 */
const SALT = Buffer.from('12345678abcdefghijkl')
const PLUGIN = 'caching_sha2_password\0'
const OFFERS_TLS = 0x0800
/**
 * Four bytes of header and 32 of payload: the short form of the login with which a client asks to
 * go on in TLS, before it names its user.
 */
const TLS_REQUEST_LENGTH = 36
const FULL_LOGIN = [1, 4]
const OK = [0, 0, 0, 2, 0, 0, 0]

/**
 * Made once when the module loads, and shared by all servers that are played from it.
 */
const key = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
})

export interface Mysql8Login {
  readonly port: number
  /** How each password came that was right. */
  readonly logins: ('by TLS' | 'by key')[]
  close(): void
}

/** With `tls: "old"` it offers TLS, of which it only has versions that clients refuse. */
export async function playMysql8Login(
  password: string,
  { tls, switches = false }: { tls: 'none' | 'old' | 'good'; switches?: boolean },
): Promise<Mysql8Login> {
  const logins: Mysql8Login['logins'] = []
  const server = createServer((socket) => {
    socket.on('error', () => {})
    // Every failure of the login ends here, also a wrong password: the client gets no error
    // packet, only a closed connection.
    greet(socket).catch(() => socket.destroy())
  })

  async function greet(plain: Socket): Promise<void> {
    plain.write(packet(0, greeting(tls !== 'none', switches)))
    let request = await received(plain)
    let socket = plain
    // The first byte is the low byte of the payload's length, thus 32 for a request for TLS. Any
    // other first message is taken as the login itself.
    if (request.length >= TLS_REQUEST_LENGTH && request[0] === TLS_REQUEST_LENGTH - 4) {
      if (tls === 'old') throw new Error('no common version')
      // Paused so that no byte of the handshake is lost before the TLS socket reads. What came in
      // the same chunk behind the 36 bytes already belongs to the handshake and is put back.
      plain.pause()
      if (request.length > TLS_REQUEST_LENGTH) plain.unshift(request.subarray(TLS_REQUEST_LENGTH))
      const [cert, certKey] = [servers.tls.certFile, servers.tls.keyFile].map((file) =>
        readFileSync(file, 'utf8'),
      )
      socket = new TLSSocket(plain, { isServer: true, cert, key: certKey })
      socket.on('error', () => {})
      request = await received(socket)
    }
    // Each packet carries the number after the client's last one: a login numbered 1 is answered
    // by 2. `request` is replaced by the reply, so the next call counts on from there; the reply
    // is returned without its header.
    const ask = async (payload: Buffer | readonly number[]) => {
      socket.write(packet(request[3]! + 1, Buffer.from(payload)))
      request = await received(socket)
      return request.subarray(4)
    }
    if (switches) await ask(Buffer.concat([Buffer.from(`\xfe${PLUGIN}`, 'latin1'), SALT, ZERO]))

    let sent = await ask(FULL_LOGIN)
    // Without TLS the client does not send its password in the clear, but a single byte 2 that
    // asks for the public key. Over TLS the password comes at once.
    const wantsKey = sent.length === 1 && sent[0] === 2
    if (wantsKey) {
      const secret = await ask(Buffer.concat([Buffer.from([1]), Buffer.from(key.publicKey)]))
      sent = privateDecrypt({ key: key.privateKey, oaepHash: 'sha1' }, secret)
      // XOR with the same bytes undoes itself: 'p' (0x70) with '1' (0x31) was sent as 0x41, and
      // gives 0x70 again. From byte 20 on the salt starts over.
      sent = Buffer.from(sent.map((byte, at) => byte ^ SALT[at % SALT.length]!))
    }
    if (sent.toString() !== `${password}\0`) throw new Error('wrong password')
    logins.push(wantsKey ? 'by key' : 'by TLS')
    socket.write(packet(request[3]! + 1, Buffer.from(OK)))
  }

  await once(server.listen(0), 'listening')
  return { port: (server.address() as AddressInfo).port, logins, close: () => void server.close() }
}

const ZERO = Buffer.alloc(1)

function greeting(offersTls: boolean, isOfOtherPlugin: boolean): Buffer {
  // The base value leaves out just the bit for TLS: 0x00fff7ff with 0x0800 becomes 0x00ffffff. The
  // greeting carries the low two bytes and the high two in separate places.
  const capabilities = Buffer.alloc(4)
  capabilities.writeUInt32LE((0x00ff_f7ff | (offersTls ? OFFERS_TLS : 0)) >>> 0)
  return Buffer.concat([
    Buffer.from('\x0a8.4.0\0\x07\0\0\0', 'latin1'),
    SALT.subarray(0, 8),
    ZERO,
    capabilities.subarray(0, 2),
    Buffer.from([45, 2, 0]),
    capabilities.subarray(2),
    Buffer.from([SALT.length + 1]),
    Buffer.alloc(10),
    SALT.subarray(8),
    ZERO,
    Buffer.from(isOfOtherPlugin ? 'mysql_native_password\0' : PLUGIN),
  ])
}

function packet(number: number, payload: Buffer): Buffer {
  const header = Buffer.from([0, 0, 0, number])
  // The length fills the first three bytes, lowest first, and leaves the number in the fourth: 300
  // bytes give 2c 01 00.
  header.writeUIntLE(payload.length, 0, 3)
  return Buffer.concat([header, payload])
}

/**
 * Takes one chunk as one whole message, which suits the short packets of a login. Rejects if the
 * socket fails first.
 */
async function received(socket: Socket): Promise<Buffer> {
  const [data] = (await once(socket, 'data')) as [Buffer]
  return data
}
