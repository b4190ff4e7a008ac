// Who is connected, and does one of them harm the server? From its reply to CLIENT LIST.

import { numberOf } from '../../result/cell-values'
import { sizeText, timeText } from '../../result/figures'
import { worstStatus, type HealthCheckResult, type HealthFinding } from '../../result/health-result'

/**
 * One line of the reply, with numbers already converted. A text field that the server did not send
 * is an empty string.
 */
export interface RedisClient {
  readonly id: string
  readonly address: string
  readonly name: string
  readonly db: string
  readonly command: string
  readonly flags: string
  readonly ageSeconds: number
  readonly idleSeconds: number
  readonly outputBytes: number // that wait to be sent
}

/**
 * 33,554,432 bytes; a client with exactly this much is already reported.
 */
const MUCH_OUTPUT_BYTES = 32 * 1024 ** 2
/**
 * One hour, exclusive: 3,600 seconds idle pass, 3,601 are reported.
 */
const LONG_BLOCKED_SECONDS = 3_600

/**
 * A reply that is not a string gives an empty list rather than an error.
 */
export function clientList(reply: unknown): RedisClient[] {
  const lines = typeof reply === 'string' ? reply.split('\n') : []
  return lines.flatMap((line) => {
    // A key begins at the start of the line or after a space, and its value runs to the next
    // space. So "name=" gives an empty value, "addr=[::1]:5" stays whole, and a further equals
    // sign belongs to the value.
    const pieces = line.trim().matchAll(/(?<=^| )([^= ]+)=([^ ]*)/g)
    const fields = new Map(Array.from(pieces, ([, name = '', value = '']) => [name, value]))
    const text = (name: string) => fields.get(name) ?? ''
    // Drops lines without an id, such as the blank one that follows the final line break.
    const id = text('id')
    if (id === '') return []
    return {
      id,
      address: text('addr'),
      name: text('name'),
      db: text('db'),
      command: text('cmd'),
      flags: text('flags'),
      ageSeconds: numberOf(text('age')),
      idleSeconds: numberOf(text('idle')),
      outputBytes: numberOf(text('omem')),
    }
  })
}

/** `slots` is how many clients the server accepts, 0 when that is not known. */
export function clientsResult(clients: readonly RedisClient[], slots: number): HealthCheckResult {
  // Each client is judged alone, then their number as a whole.
  const findings = [...clients.flatMap(clientFindings), ...slotFindings(clients.length, slots)]
  return { status: worstStatus(findings), summary: `${clients.length} client(s)`, findings }
}

/**
 * The two conditions are independent, so one client can yield both findings; the id in each keeps
 * them apart from those of other clients.
 */
function clientFindings(client: RedisClient): HealthFinding[] {
  const { id, address, command, flags, idleSeconds, outputBytes } = client
  const findings: HealthFinding[] = []
  if (outputBytes >= MUCH_OUTPUT_BYTES) {
    findings.push({
      id: `client-omem:${id}`,
      status: 'crit',
      title: `Client ${id} (${address}) has ${sizeText(outputBytes)} of unsent output`,
      evidence: 'A slow consumer (often pub/sub) makes the server buffer replies in memory.',
      action: { label: 'Kill client', note: `CLIENT KILL ID ${id}`, destructive: true },
    })
  }
  // The flag is a lowercase b, and the test is case-sensitive. Idle time comes in seconds, while
  // timeText is given milliseconds.
  if (flags.includes('b') && idleSeconds > LONG_BLOCKED_SECONDS) {
    findings.push({
      id: `client-blocked:${id}`,
      status: 'warn',
      title: `Client ${id} has been blocked for ${timeText(idleSeconds * 1_000)}`,
      evidence: `${address}, command ${command}. Normal for queue workers, suspicious otherwise.`,
    })
  }
  return findings
}

function slotFindings(count: number, slots: number): HealthFinding[] {
  // Without the test for 0, an unknown limit would make every count look full, as no count is
  // below 0.8 times 0. Of 100 slots, 79 in use give nothing, 80 a warning and 95 a critical
  // finding.
  if (slots === 0 || count < 0.8 * slots) return []
  return [
    {
      id: 'clients-limit',
      status: count >= 0.95 * slots ? 'crit' : 'warn',
      title: `${count} of ${slots} client slots used`,
      evidence: 'New connections are refused at maxclients.',
    },
  ]
}
