// Where the tools of outside AI clients get their data from: short read-only sessions, the saved connections as
// the settings have them now, and the notes about them.

import { randomUUID } from 'node:crypto'
import { isMemoryEnabled, memoryPromptSection } from '../../../shared/ai/memory-prompt'
import { isSqlEngine } from '../../../shared/engines/engine-caps'
import { effectiveAccess } from '../../../shared/mcp/mcp-access'
import { sameConnection, withTunnel } from '../../../shared/recovery/same-target'
import { openRows } from '../../../shared/results/open-rows'
import { maskForMcp } from '../../ai/mask-outgoing-rows'
import { checkAddMemory, listMemory } from '../../ai/memory/memory-store'
import type { AppContext } from '../../app-context'
import { knownSecretsFor } from '../../connections/known-secrets'
import { targetOf } from '../../session/database-session'
import { loginGuard } from './login-guard'
import type { McpConnection } from './mcp-connections'
import { knownValuesOf, redactForClient } from './redact-for-client'
import type { ToolServices } from './tool-call'

const QUERY_WITHIN_MS = 30_000

export type ToolSources = Pick<
  AppContext,
  'settings' | 'vault' | 'database' | 'session' | 'isolated'
>

/**
 * The result lacks proposals and audit, which the caller has to add to get complete tool services.
 */
export function bindToolServices(sources: ToolSources): Omit<ToolServices, 'proposals' | 'audit'> {
  const { settings, vault, database, session, isolated } = sources
  // One guard for both reads and schema lookups, so that the two share whatever it keeps about a
  // connection's login.
  const whileLoginWorks = loginGuard(sources)
  return {
    // A function and not a list: the settings are read again at each call, so changed access
    // counts at once.
    connections: () => mcpConnections(sources),

    async runRead(connectionId, sql, maxRows, signal) {
      // A signal that has already aborted fires no further event, so the listener below would
      // never run and the read could not be cancelled.
      signal.throwIfAborted()
      // The same id goes to the read and to its cancel message, which is how the cancel names the
      // read it means.
      const runId = randomUUID()
      const cancel = () => {
        session.callWorker({ kind: 'compareCancel', runId }, 'cancelled').catch(() => {}) // the read may be over
      }
      signal.addEventListener('abort', cancel)
      try {
        const options = { runId, timeoutMs: QUERY_WITHIN_MS, reader: 'model' } as const
        const read = () => isolated.runIsolatedRead(connectionId, sql, maxRows, options)
        return openRows(await whileLoginWorks(connectionId, read))
      } finally {
        // Without this a signal that outlives the read would keep the listener, and a later abort
        // would send a cancel for a run that is over.
        signal.removeEventListener('abort', cancel)
      }
    },
    readSchema: (connectionId) =>
      whileLoginWorks(connectionId, () => isolated.introspectIsolated(connectionId)),
    maskRows: (...result) => maskForMcp(settings, ...result),

    notes(connectionId) {
      // Off and empty are kept apart, so that a client can tell notes that are disabled from notes
      // that do not exist yet.
      if (!isMemoryEnabled(connectionId, settings.read())) return { state: 'off' }
      const section = memoryPromptSection(listMemory(database, connectionId))
      return section ? { state: 'on', text: section.text } : { state: 'empty' }
    },
    noteProblem(connectionId, text) {
      const secrets = knownSecretsFor(connectionId, sources)
      const checked = checkAddMemory(database, connectionId, text, secrets)
      // Undefined means that the check found no problem; otherwise the caller gets the words to
      // show.
      return checked.ok ? undefined : checked.error
    },

    redact(connectionId, text, released) {
      const config = vault.getFullConnection(connectionId)
      // A DuckDB connection can attach others, whose values may turn up in its texts as well, so
      // they are redacted too. With two attached ids of which one gives null, the filter below
      // leaves the connection itself and the other one.
      const attached = config?.duckdb?.attachConnectionIds ?? []
      const configs = [config, ...attached.map((id) => vault.getFullConnection(id))]
      const ssh = vault.getFullSshConfig(connectionId, settings.read().connectionSsh)
      return redactForClient(
        text,
        knownValuesOf(
          configs.filter((config) => config !== null),
          ssh,
        ),
        released,
      )
    },
  }
}

/** Returns all saved connections, the latest change first, each with the access that outside clients have now. */
export function mcpConnections({
  settings,
  vault,
  session,
}: Pick<ToolSources, 'settings' | 'vault' | 'session'>): McpConnection[] {
  // Read once for the whole list, so that all its entries rest on the same settings.
  const current = settings.read()
  const { connectionMcpAccess, connectionTags } = current
  // May be missing when no session is open, hence the optional access to its engine below.
  const open = session.retainedSession
  return vault.listConnections().map((saved) => ({
    id: saved.id,
    name: saved.name,
    engine: saved.engine,
    access: effectiveAccess(connectionMcpAccess[saved.id], saved.readOnly),
    readOnly: saved.readOnly,
    production: connectionTags[saved.id] === 'prod',
    // The open session may be on another database than the client reads, once the connection was edited.
    openInKetrel:
      isSqlEngine(open?.engine) && sameConnection(withTunnel(saved, current), targetOf(open)),
  }))
}
