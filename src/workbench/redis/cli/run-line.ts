// What happens to a line of the command line: it is sent, or the output says why not, or the user must confirm
// it first. The application refuses the same commands again.

import {
  classifyRedisCommand,
  type RedisCommandVerdict,
} from '../../../shared/redis/classify-redis-command'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import type { CliEntry } from '../../store/redis/redis-tab-state'
import { redisWriteGate } from '../../store/redis/redis-write-gate'
import { useRedisTabs } from '../../store/redis/use-redis-tabs'
import { effectiveSafeMode } from '../../store/safe-mode/safe-mode-level'
import type { Session } from '../../store/session'
import { useSession } from '../../store/use-session'
import { confirmReason } from './confirm-reason'
import { tokenizeRedisCommand } from './tokenize-redis-command'

/**
 * Beyond this number the oldest entries of a tab are dropped.
 */
const MOST_ENTRIES = 1_000

/**
 * Keeps the words and the verdict with the line, so that a confirmed command can be sent without
 * being read again.
 */
export interface CliCommand {
  readonly words: readonly string[]
  readonly line: string
  readonly verdict: RedisCommandVerdict
}

export interface CliQuestion extends CliCommand {
  readonly reason: string
  /**
   * What the user has to type, such as CONFIG for CONFIG SET on production; null when a plain
   * confirmation is enough.
   */
  readonly typeToConfirm: string | null
}

/** Returns the question to ask first. The caller sends the command when the answer is yes. */
export function runLine(tabId: string, line: string): CliQuestion | null {
  // Comes before the checks, so that a refused line can be fetched from the history and corrected.
  useRedisTabs.getState().pushHistory(line)
  const words = tokenizeRedisCommand(line)
  // A blank line gives an empty list and ends here without a trace. Unbalanced quotes give null,
  // which goes on to the notice below; the verdict on [] is not used then.
  if (words?.length === 0) return null
  const verdict = classifyRedisCommand(words ?? [])
  const refusal = words ? refusalOf(verdict) : 'Invalid argument(s): unbalanced quotes'
  if (!words || refusal !== null) {
    append(tabId, { ...newEntry(tabId, line), notice: refusal ?? '' })
    return null
  }
  const { activeConfig, settings } = useSession.getState()
  const { prod } = redisWriteGate(useSession.getState())
  const safeMode = effectiveSafeMode(settings, activeConfig?.id)
  const reason = confirmReason(verdict, { prod, safeMode })
  const command = { words, line, verdict }
  if (reason !== null) {
    const isTyped = prod && verdict.risk === 'destructive'
    return { ...command, reason, typeToConfirm: isTyped ? verdict.verb.split(' ')[0]! : null }
  }
  // Not awaited: the outcome reaches the output through the store.
  void sendCommand(tabId, command)
  return null
}

/**
 * Lists the command at once and fills in its outcome later. The entry is found by its id, since
 * the list may have grown or been cleared in the meantime.
 */
export async function sendCommand(
  tabId: string,
  { words, line, verdict }: CliCommand,
): Promise<void> {
  const db = databaseOf(tabId)
  const entry = newEntry(tabId, line)
  append(tabId, entry)
  const { updateCli } = useRedisTabs.getState()
  // From here on the tab has a database of its own, and databaseOf no longer looks at the sidebar.
  updateCli(tabId, () => ({ busy: true, db }))
  const outcome = await answerTo(words, db)
  if (!useRedisTabs.getState().cli.has(tabId)) return // the tab was closed
  // Only a SELECT that succeeded moves the tab; after an error there is no result, and the
  // database stays.
  const isChosen = verdict.mode === 'select' && outcome.result
  updateCli(tabId, ({ entries }) => ({
    busy: false,
    entries: entries.map((listed) => (listed.id === entry.id ? { ...listed, ...outcome } : listed)),
    ...(isChosen && { db: Number(words[1]) }),
  }))
}

/** The tab follows the sidebar until something was typed into it. */
export function databaseOf(tabId: string): number {
  return useRedisTabs.getState().cli.get(tabId)?.db ?? useSession.getState().redisDb
}

export function promptText(config: Session['activeConfig'], db: number): string {
  if (!config) return `redis[${db}]>`
  const isAddress = !config.host.includes('/') // else the path of a socket, or a list with ports of its own
  return `${config.host}${isAddress ? `:${config.port}` : ''}[${db}]>`
}

/**
 * Turns a failure into an error text instead of rejecting, so that sendCommand goes on to reset
 * busy.
 */
async function answerTo(words: readonly string[], db: number): Promise<Partial<CliEntry>> {
  try {
    const result = await ipc.redis.command([...words], { db, asText: true })
    // Rounds to one decimal: 0.123 becomes 0.1.
    return { result, durationMs: Math.round(result.durationMs * 10) / 10 }
  } catch (error) {
    return { error: errorText(error) }
  }
}

/**
 * Read-only is checked before edit mode, because turning on edit mode would not help there. If
 * edit mode is on and writing is still not possible, the gate's own reason is given.
 */
function refusalOf({ verb, access, mode, reason }: RedisCommandVerdict): string | null {
  if (mode === 'refuse') return reason ?? 'Not supported in the CLI'
  const gate = redisWriteGate(useSession.getState())
  if (access === 'read' || gate.canWrite) return null
  if (gate.readOnly) return `${verb} writes data — this connection is read-only.`
  if (gate.editMode) return `${verb} writes data. ${gate.reason}.`
  return `${verb} writes data — turn on edit mode (the pencil in the top bar) to run it.`
}

/**
 * Shared by all tabs, so that no two entries have the same id.
 */
let lastId = 0

function newEntry(tabId: string, command: string): CliEntry {
  // Stored with the entry, so that an older line keeps the database it was typed for after a later
  // SELECT.
  const prompt = promptText(useSession.getState().activeConfig, databaseOf(tabId))
  return { id: String(++lastId), prompt, command, result: null, error: null, durationMs: null }
}

function append(tabId: string, entry: CliEntry): void {
  useRedisTabs
    .getState()
    .updateCli(tabId, ({ entries }) => ({ entries: [...entries, entry].slice(-MOST_ENTRIES) }))
}
