// Changes a key only if it still holds what the user has seen: both in one step on the server, so that no other
// client can come between.

import { isNumberText } from '../../shared/redis/is-number-text'
import { runTransaction, send, type Command, type RedisClient, type Word } from './commands'
import { isRefusal } from './is-refusal'
import { asNumber } from './replies'

/** A command on the key, which is its first argument and is left out here. */
export type KeyCommand = readonly [name: string, ...args: Word[]]

export interface Check {
  readonly ask: KeyCommand
  readonly expect: Word | null
  readonly orNumber?: boolean | undefined // any number will do
}

export interface CheckedChange {
  readonly key: Word
  readonly checks: readonly Check[]
  readonly commands: readonly KeyCommand[]
  readonly keepExpiry?: FieldExpiry
}

/** A hash field that has an expiry of its own, and the field that has it after the change. */
export interface FieldExpiry {
  readonly from: Word
  readonly to: Word
}

/** Either the reply of the last command, or the check that failed, with what the server has to say there. */
export type ChangeOutcome =
  { readonly reply: unknown } | { readonly failed: Check; readonly found: unknown }

export async function changeChecked(
  client: RedisClient,
  change: CheckedChange,
): Promise<ChangeOutcome> {
  const { key, checks, commands, keepExpiry } = change
  const isPlain = checks.length === 0 && commands.length === 1 && !keepExpiry
  if (isPlain) return changeInSteps(client, change)
  const words = [
    ...[checks.length, ...checks.flatMap((check) => [...counted(check.ask), ...wanted(check)])],
    ...(keepExpiry ? [1, keepExpiry.from, keepExpiry.to] : [0]),
    ...commands.flatMap(counted),
  ]
  let answer: unknown
  try {
    answer = await send(client, ['EVAL', SCRIPT, 1, key, ...words])
  } catch (error) {
    if (isScriptRefused(error)) return changeInSteps(client, change)
    throw error
  }
  const [failed, reply] = answer as [number: string | number, reply: unknown]
  const check = checks[Number(failed) - 1]
  return check ? { failed: check, found: reply } : { reply }
}

// The script gets each command behind its number of words, and each expected answer behind 1, 2 when any
// number will do, or 0 when there must be none. HSET ends the expiry of a field, so the script sets it again. It also does so before the
// change, where it alters nothing, so that an account that may not set it is refused in time.
const SCRIPT = `
local at = 0
local function word()
  at = at + 1
  return ARGV[at]
end
local function call()
  local words = {}
  for n = 1, tonumber(word()) do words[n] = word() end
  local reply = redis.pcall(words[1], KEYS[1], unpack(words, 2))
  local isRecord = type(reply) == 'table'
  return isRecord and reply.ok or reply, isRecord and reply.err
end
local function isNumber(text)
  local isFinite = tonumber(text) and string.find(text, '^%-?%d[%d%.e+-]*$')
  return isFinite or string.find(text, '^%-?inf$')
end
for check = 1, tonumber(word()) do
  local reply, failure = call()
  if failure then return reply end
  local kind, expected, found = word(), word(), tostring(reply)
  local isSame = kind == '0' or found == expected or (kind == '2' and isNumber(found))
  if (kind == '0') ~= (reply == false) or not isSame then return {check, reply} end
end
local expiry, to = -1, nil
local function expire(field)
  return redis.pcall('HPEXPIREAT', KEYS[1], string.format('%.0f', expiry), 'FIELDS', 1, field)
end
if word() == '1' then
  local from = word()
  to = word()
  local found = redis.pcall('HPEXPIRETIME', KEYS[1], 'FIELDS', 1, from) or {}
  local isUnknown = found.err and string.find(string.lower(found.err), 'unknown')
  if found.err and not isUnknown then return found end
  expiry = found[1] or -1
  local refusal = expiry > 0 and expire(from)
  if refusal and refusal.err then return refusal end
end
local reply, failure = false, false
while at < #ARGV do
  reply, failure = call()
  if failure then return reply end
end
if expiry > 0 then expire(to) end
return {0, reply}`

function counted(command: KeyCommand): Word[] {
  return [command.length, ...command]
}

function wanted({ expect, orNumber = false }: Check): Word[] {
  return expect === null ? [0, ''] : [orNumber ? 2 : 1, expect]
}

/**
 * Whether the server refused to run the script. Many accounts may read and write, but run no scripts. An
 * unknown command inside a script counts too: sent by itself, it gets an error that names it.
 */
function isScriptRefused(error: unknown): boolean {
  return (
    error instanceof Error &&
    error.name === 'ReplyError' &&
    /^(?:(?:NOPERM|ERR unknown command) .*['\`]eval['\`]|ERR unknown redis command called)/i.test(
      error.message,
    )
  )
}

/**
 * Checks and changes the key without a script. Another client could change it between the last check and
 * the change.
 */
async function changeInSteps(
  client: RedisClient,
  { key, checks, commands, keepExpiry }: CheckedChange,
): Promise<ChangeOutcome> {
  const onKey = ([name, ...args]: KeyCommand): Command => [name, key, ...args]
  for (const check of checks) {
    const found = await send(client, onKey(check.ask))
    if (!isExpected(found, check)) return { failed: check, found }
  }
  const expiry = keepExpiry ? await readFieldExpiry(client, key, keepExpiry.from) : -1
  const expire: KeyCommand[] =
    keepExpiry && expiry > 0 ? [['HPEXPIREAT', expiry, 'FIELDS', 1, keepExpiry.to]] : []
  const [only, ...others] = [...commands, ...expire].map(onKey)
  if (others.length === 0) return { reply: await send(client, only!) }
  const replies = await runTransaction(client, [only!, ...others])
  return { reply: replies[commands.length - 1] }
}

/** Returns the time in milliseconds, or a negative number. Servers before 7.4 know no expiry of fields. */
async function readFieldExpiry(client: RedisClient, key: Word, field: Word): Promise<number> {
  try {
    const found = await send(client, ['HPEXPIRETIME', key, 'FIELDS', 1, field])
    return asNumber((found as unknown[] | null)?.[0]) ?? -1
  } catch (error) {
    if (isRefusal(error, 'unknown command')) return -1
    throw error
  }
}

function isExpected(found: unknown, { expect, orNumber = false }: Check): boolean {
  if (found === null || expect === null) return found === expect
  const bytes = Buffer.isBuffer(found) ? found : Buffer.from(String(found))
  if (orNumber && isNumberText(bytes.toString())) return true
  return bytes.equals(Buffer.isBuffer(expect) ? expect : Buffer.from(String(expect)))
}
