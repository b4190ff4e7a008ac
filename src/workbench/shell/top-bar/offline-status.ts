// What the capsule says while no connection is open, and what a click on it does.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { Session } from '../../store/session/session'
import type { Reconnect } from '../../store/use-reconnect'

export interface OfflineStatus {
  readonly text: string
  readonly mark: 'busy' | 'waiting' | 'failed' | 'idle'
  readonly click?: 'retry' | 'reopen' | 'connect-last'
}

export type OfflineFacts = Pick<
  Reconnect,
  'target' | 'reason' | 'phase' | 'attempt' | 'nextAt' | 'lastDiagnosis'
> &
  Pick<Session, 'connectionState'> & {
    readonly tried: Pick<ConnectionConfig, 'name'> | null
    readonly openedPercent?: number | null // of data files
    readonly lost?: Pick<ConnectionConfig, 'name'> | null // its screen is still there
    readonly last: Pick<ConnectionConfig, 'name'> | undefined // the saved connection used last
  }

export function offlineStatus(facts: OfflineFacts, now: number): OfflineStatus {
  const { target, reason, phase, attempt, nextAt, lastDiagnosis, lost, last } = facts
  if (phase === 'connecting' || facts.connectionState === 'connecting') {
    const isOurs = target !== null && phase === 'connecting' // else the user opens another one
    const name = (isOurs ? target.name : facts.tried?.name) ?? 'database'
    const isRepeated = isOurs && reason !== 'manual' && attempt > 0
    const text = isRepeated
      ? `Reconnecting to ${name}… (attempt ${attempt + 1})`
      : `Connecting to ${name}…${facts.openedPercent ? ` ${facts.openedPercent}%` : ''}`
    return { text, mark: 'busy' }
  }
  if (target && phase === 'waiting') {
    const seconds = nextAt === null ? 0 : Math.max(0, Math.ceil((nextAt - now) / 1_000))
    const text = `Connection to ${target.name} lost — retrying in ${seconds}s`
    return { text, mark: 'waiting', click: 'retry' }
  }
  if (target) {
    const text = lastDiagnosis
      ? `${target.name}: ${lastDiagnosis.title} — click to retry`
      : reason === 'launch'
        ? `Couldn't connect to ${target.name} — click to retry`
        : `Couldn't reach ${target.name} — click to reconnect`
    return { text, mark: 'failed', click: 'retry' }
  }
  if (lost) {
    const text = `Connection to ${lost.name} lost — click to reconnect`
    return { text, mark: 'failed', click: 'reopen' }
  }
  return last
    ? {
        text: `Not connected — click to connect to ${last.name}`,
        mark: 'idle',
        click: 'connect-last',
      }
    : { text: 'Not connected — open a connection', mark: 'idle' }
}
