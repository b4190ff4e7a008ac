// Computes what PostgreSQL stores of a password. This is sent in place of the password, which so appears in
// no statement, no log and no statistics of the server.

const ITERATIONS = 4096
const SALT_BYTES = 16

export async function scramVerifier(
  password: string,
  salt: Uint8Array<ArrayBuffer> = crypto.getRandomValues(new Uint8Array(SALT_BYTES)),
): Promise<string> {
  const encoder = new TextEncoder()
  const typed = await crypto.subtle.importKey(
    'raw',
    encoder.encode(prepared(password)),
    'PBKDF2',
    false,
    ['deriveBits'],
  )
  const method = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations: ITERATIONS }
  const salted = await crypto.subtle.importKey(
    'raw',
    await crypto.subtle.deriveBits(method, typed, 256),
    { name: 'HMAC', hash: 'SHA-256' },
    false,
    ['sign'],
  )
  const keyFor = (words: string) => crypto.subtle.sign('HMAC', salted, encoder.encode(words))
  const storedKey = await crypto.subtle.digest('SHA-256', await keyFor('Client Key'))
  const serverKey = await keyFor('Server Key')
  const [saltText, stored, server] = [salt, storedKey, serverKey].map(base64)
  return `SCRAM-SHA-256$${ITERATIONS}:${saltText}$${stored}:${server}`
}

// Clients only know the characters of Unicode 3.2, and leave a password with any other one as it is.
const UNPREPARED = /[\p{Cc}\p{Co}\p{Cn}\u{1f000}-\u{1ffff}]/u

/** Normalizes the password as clients do when they log in, so that both sides hash the same characters. */
function prepared(password: string): string {
  if (UNPREPARED.test(password)) return password
  return password
    .replace(/[\u00a0\u1680\u2000-\u200a\u202f\u205f\u3000]/g, ' ')
    .replace(/[\u00ad\u034f\u1806\u180b-\u180d\u200b-\u200d\u2060\ufe00-\ufe0f\ufeff]/g, '')
    .normalize('NFKC')
}

function base64(bytes: ArrayBuffer | Uint8Array<ArrayBuffer>): string {
  return btoa(String.fromCharCode(...new Uint8Array(bytes)))
}
