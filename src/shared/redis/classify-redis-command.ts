// May this Redis command run, on which connection, and must the user confirm it? Every process asks
// here, so that the page's warning and the refusals behind it always agree.

import { blockTimeoutPosition } from './block-timeout-position'
import {
  BLOCKING_VERBS,
  CONNECTION_STATE_VERBS,
  DESTRUCTIVE,
  MODULE_WRITES,
  READ_COMMANDS,
  READ_SUBCOMMANDS,
  SUBSCRIBER_VERBS,
} from './command-tables'

export interface RedisCommandVerdict {
  readonly verb: string // with the second word where that picks the operation, as in CONFIG SET
  readonly access: 'read' | 'write'
  readonly risk: 'normal' | 'expensive' | 'destructive'
  /** `blocking` needs a connection of its own, `select` is the caller's to handle. */
  readonly mode: 'shared' | 'blocking' | 'select' | 'refuse'
  readonly reason?: string // for the user; set unless the command is an ordinary one
}

/** Finds a character that has a meaning in a Redis pattern. */
export const GLOB_RE = /[*?[\]]/

/** `parts` is the command and its arguments. */
export function classifyRedisCommand(parts: readonly string[]): RedisCommandVerdict {
  const words = parts.map((part) => part.toUpperCase())
  const [name = '', subcommand = ''] = words
  const readSubcommands = READ_SUBCOMMANDS.get(name)
  const hasSubcommand = readSubcommands || DESTRUCTIVE.has(`${name} ${subcommand}`)
  const verb = hasSubcommand ? `${name} ${subcommand}`.trim() : name

  const refusal = refusalOf(name, subcommand)
  if (refusal) return { verb, risk: 'normal', mode: 'refuse', ...refusal }
  if (name === 'SELECT') return { verb, access: 'read', risk: 'normal', mode: 'select' }

  const reads = readSubcommands ? readSubcommands.has(subcommand) : READ_COMMANDS.has(name)
  const access = reads ? 'read' : 'write'
  const mayBlock = BLOCKING_VERBS.has(name) || blockTimeoutPosition(words) !== -1
  const mode = mayBlock ? 'blocking' : 'shared'

  const destructive = DESTRUCTIVE.get(verb) ?? DESTRUCTIVE.get(name)
  if (destructive) {
    const readsLog = verb === 'ACL LOG' && words[2] !== 'RESET'
    if (readsLog) return { verb, access: 'read', risk: 'normal', mode }
    return { verb, access: 'write', risk: 'destructive', mode, reason: destructive }
  }
  const overwrites = overwriteReason(name, parts, words)
  if (overwrites) return { verb, access, risk: 'destructive', mode, reason: overwrites }
  if (name === 'KEYS') {
    const reason =
      'KEYS walks the whole keyspace in one call and blocks the server on large databases. Prefer SCAN.'
    return { verb, access, risk: 'expensive', mode, reason }
  }
  return { verb, access, risk: 'normal', mode }
}

export function isRedisReadCommand(parts: readonly string[]): boolean {
  const { access, mode } = classifyRedisCommand(parts)
  return access === 'read' && mode !== 'refuse'
}

function refusalOf(
  name: string,
  subcommand: string,
): Pick<RedisCommandVerdict, 'access' | 'reason'> | undefined {
  if (name === '') return { access: 'read', reason: 'Empty command.' }
  if (name === 'MONITOR') {
    const reason =
      'MONITOR would take over the shared connection. Use Slowlog, or run redis-cli MONITOR in a terminal.'
    return { access: 'read', reason }
  }
  if (SUBSCRIBER_VERBS.has(name)) {
    const reason = `${name} would turn the shared connection into a subscriber. Open the Pub/sub view instead (sidebar tools → Pub/sub subscribe…).`
    return { access: 'read', reason }
  }
  if (SUBCOMMANDS_WITH_STATE.has(`${name} ${subcommand}`)) {
    const reason = `${name} ${subcommand} changes the shared connection used by every Redis view.`
    return { access: 'write', reason }
  }
  const reason = CONNECTION_STATE_VERBS.get(name)
  return reason === undefined ? undefined : { access: 'write', reason }
}

/** Why an otherwise ordinary write loses more than its user may expect. */
function overwriteReason(
  name: string,
  parts: readonly string[],
  words: readonly string[],
): string | undefined {
  if (name === 'DEL' || name === 'UNLINK') {
    const keys = parts.slice(1)
    const patterns = keys.filter((key) => GLOB_RE.test(key))
    if (patterns.length > 0) {
      return `${name} does not expand patterns — it deletes keys literally named ${patterns.join(', ')}. Use "Delete keys matching…" in the sidebar to delete by pattern.`
    }
    if (keys.length > 1) return `Deletes ${keys.length} keys.`
  }
  if ((name === 'RESTORE' || name === 'COPY') && words.slice(3).includes('REPLACE')) {
    return `${name} … REPLACE overwrites the key.`
  }
  if (name.includes('.') && !READ_COMMANDS.has(name) && !MODULE_WRITES.has(name)) {
    return `${name} is a command of a module, and may delete more than one key.`
  }
  return undefined
}

const SUBCOMMANDS_WITH_STATE = new Set([
  'CLIENT REPLY',
  'CLIENT TRACKING',
  'CLIENT SETNAME',
  'CLIENT SETINFO',
  'CLIENT NO-TOUCH',
  'CLIENT NO-EVICT',
  'CLIENT CAPA',
  'CLIENT IMPORT-SOURCE',
  'CLIENT CACHING',
  'SCRIPT DEBUG', // after the next script, the debugger would answer every command
])
