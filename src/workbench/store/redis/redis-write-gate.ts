// May this window change the data of the Redis server now, and does safe mode want to ask first? Every write
// of the Redis screens asks here.

import { useShallow } from 'zustand/react/shallow'
import { opensAnother } from '../query/opens-another'
import { effectiveSafeMode, isProdTagged } from '../safe-mode/safe-mode-level'
import type { Session } from '../session/session'
import { useSession } from '../use-session'

export interface RedisWriteGate {
  readonly canWrite: boolean
  readonly readOnly: boolean
  readonly editMode: boolean
  readonly isLocked: boolean // only edit mode is missing
  readonly prod: boolean
  readonly reason: string | null // why not
}

type GateInputs = Parameters<typeof opensAnother>[0] & Pick<Session, 'editMode' | 'settings'>

export function redisWriteGate(session: GateInputs): RedisWriteGate {
  const { activeConfig, editMode, settings } = session
  const readOnly = activeConfig?.readOnly === true
  const isSafe = effectiveSafeMode(settings, activeConfig?.id) === 'read-only'
  const isLocked = !readOnly && !isSafe && !editMode
  const reason = readOnly
    ? 'This connection is read-only'
    : isSafe
      ? 'Safe mode is read-only for this connection — change it in the connection’s settings'
      : isLocked
        ? 'Turn on edit mode (the lock in the top bar) to change data'
        : opensAnother(session)
          ? 'Another connection is being opened'
          : null
  const prod = isProdTagged(settings, activeConfig?.id)
  return { canWrite: reason === null, readOnly, editMode, isLocked, prod, reason }
}

export function useRedisWriteGate(): RedisWriteGate {
  return useSession(useShallow(redisWriteGate))
}

/**
 * Asks the user to confirm a change that no dialog has asked about, where safe mode wants writes confirmed.
 * Throws when the answer is no.
 */
export async function confirmRedisWrite(): Promise<void> {
  const { activeConfig, settings, confirmUserSqlDetailed } = useSession.getState()
  const { reason } = redisWriteGate(useSession.getState())
  if (reason !== null) throw new Error(reason)
  const level = effectiveSafeMode(settings, activeConfig?.id)
  if (level !== 'confirm-writes' && level !== 'confirm-all') return
  const outcome = await confirmUserSqlDetailed('', { force: true })
  if (!outcome.ok) throw new Error(outcome.message)
}
