// The saved connections as the page lists and edits them. Their secrets stay here.

import { randomUUID } from 'node:crypto'
import type { SettingsPatch } from '../../shared/settings/settings-patch'
import type { SettingsShape } from '../../shared/settings/settings-shape'
import type { AppContext } from '../app-context'
import { parseConnectionConfig } from '../connections/parse-connection-config'
import { plainStoreError } from '../store/plain-store-error'
import type { Handlers } from './register-handlers'
import { requireId } from './validated'

export function vaultHandlers({ vault, settings, connections, database, mcp }: AppContext) {
  return {
    'ketrel:vault:list': () => vault.listConnections(),
    'ketrel:vault:getConfig': (_sender, id) => vault.getConnectionForEdit(requireId(id)),
    'ketrel:vault:save': async (_sender, sent) => {
      const config = vault.withStoredPassword(await parseConnectionConfig(sent, vault, connections))
      vault.saveConnection(config)
      return vault.redactConnectionForRenderer(config)
    },
    'ketrel:vault:delete': (_sender, id) => {
      vault.deleteConnection(requireId(id))
      mcp.recheck()
    },
    'ketrel:vault:duplicate': (_sender, sent) => {
      const id = requireId(sent)
      const newId = randomUUID()
      // Together or not at all: without its tag, the copy of a production connection would lose its guards.
      const duplicate = database.transaction(() => {
        // The tunnel is copied first: a connection that gets a tunnel afterwards loses its password.
        settings.applySettingsPatch(settingsOfCopy(id, newId))
        const copy = vault.duplicateConnection(id, newId)
        if (!copy) throw new Error(`no saved connection with id ${id}`)
        return copy
      })
      try {
        return duplicate()
      } catch (error) {
        throw plainStoreError(error, database.name) // a full disk shows only at the commit
      }
    },
  } satisfies Handlers

  function settingsOfCopy(id: string, newId: string): SettingsPatch {
    const current = settings.read()
    const patch: Record<string, unknown> = {}
    for (const setting of Object.keys(KEPT_BY_COPY) as (keyof typeof KEPT_BY_COPY)[]) {
      const map: Readonly<Record<string, unknown>> = current[setting] ?? {}
      const value = ownValue(map, id)
      if (KEPT_BY_COPY[setting] && value !== undefined) patch[setting] = { ...map, [newId]: value }
    }
    const tunnel = vault.getFullSshConfig(id, current.connectionSsh) ?? undefined
    return {
      ...patch,
      ...(tunnel && { connectionSsh: { ...current.connectionSsh, [newId]: tunnel } }),
    }
  }
}

type ConnectionSetting = Extract<keyof SettingsShape, `connection${string}` | 'maskRules'>

/** Whatever protects a connection protects its copy. What opens it to others is allowed for each one anew. */
const KEPT_BY_COPY: Readonly<Record<Exclude<ConnectionSetting, 'connectionSsh'>, boolean>> = {
  connectionTags: true,
  connectionSafeMode: true,
  connectionAlwaysSafeRun: true,
  maskRules: true,
  connectionAiMemory: true,
  connectionAiRowData: false,
  connectionMcpAccess: false,
  connectionMcpUnmasked: false,
}

function ownValue<Value>(map: Readonly<Record<string, Value>>, id: string): Value | undefined {
  return Object.hasOwn(map, id) ? map[id] : undefined
}
