// Opening and closing the session, what can be asked before it is open, and the files that connections
// need.

import { basename } from 'node:path'
import {
  type ConnectionConfig,
  type ConnectResult,
} from '../../shared/connections/connection-config'
import { isDataFileSession } from '../../shared/data-files/is-data-file-session'
import { IntrospectOpts } from '../../shared/schema/schema-info'
import { parseWorkspaceConnectionId } from '../../shared/workspace/workspace-connection-id'
import type { AppContext } from '../app-context'
import { isSameFile } from '../connections/is-same-file'
import { parseConnectionConfig } from '../connections/parse-connection-config'
import { allowSqlitePath, createSqliteFile, sqliteFileProblem } from '../connections/sqlite-files'
import { testConnection } from '../connections/test-connection'
import { logger } from '../log/logger'
import type { Connected } from '../session/database-session'
import type { Handlers } from './register-handlers'
import { obj, optText } from './sent-fields'
import { requireId, validated } from './validated'

const SQLITE_FILES = [
  { name: 'SQLite database', extensions: ['db', 'sqlite', 'sqlite3', 'db3', 's3db'] },
  { name: 'All files', extensions: ['*'] },
]
const SQLITE_COPY = [{ name: 'SQLite database', extensions: ['db', 'sqlite', 'sqlite3'] }]

export function connectionHandlers(app: AppContext) {
  const { session, vault, connections, hostKeys, shell, redaction } = app
  return {
    'ketrel:conn:connect': (_sender, sent, keepsRole) =>
      session.serializeSessionChange(async () => {
        const config =
          workspaceProfile(sent) ??
          vault.withStoredPassword(await parseConnectionConfig(sent, vault, connections))
        const connected = await session.establishSession(config, { withRole: keepsRole === true })
        const isSaved = !isDataFileSession(config) && !parseWorkspaceConnectionId(config.id)
        if (isSaved) remember(config)
        return connectResult(connected)
      }),
    'ketrel:vault:connectById': (_sender, sent, keepsRole) =>
      session.serializeSessionChange(async () => {
        const id = requireId(sent)
        const config = vault.getFullConnection(id)
        if (!config) throw new Error(`no saved connection with id ${id}`)
        const info = connectResult(
          await session.establishSession(config, { withRole: keepsRole === true }),
        )
        return { info, config: vault.redactConnectionForRenderer(config) }
      }),
    'ketrel:conn:disconnect': (_sender, keepsLost) =>
      session.serializeSessionChange(() => session.disconnect({ keepsLost: keepsLost === true })),
    'ketrel:conn:wake': () => session.wake(),
    'ketrel:conn:test': (_sender, sent, tunnel, connects) =>
      testConnection(app, sent, tunnel, connects),
    'ketrel:ssh:hostKeyRespond': (_sender, sent) => {
      const { requestId, accept } = (sent ?? {}) as { requestId?: unknown; accept?: unknown }
      if (typeof requestId === 'string') hostKeys.answer(requestId, accept === true)
    },

    'ketrel:conn:introspect': async (_sender, sent) => {
      const opts = validated(IntrospectOpts.optional(), sent ?? undefined)
      const origin = await session.origin()
      const { info } = await session.callWorker({ kind: 'introspect', opts }, 'schemaInfo')
      if (origin) redaction.learnColumns(origin.connectionId, info.columns)
      return info
    },

    'ketrel:conn:pickFile': async (_sender, wantedTitle) => {
      const title = typeof wantedTitle === 'string' && wantedTitle ? wantedTitle : 'Choose a file'
      const [path] = await shell.dialogs.chooseOpen({ title, kind: 'file', showHidden: true })
      return path ?? null
    },
    'ketrel:conn:pickSqlite': async (_sender, mode) => {
      const path = mode === 'create' ? await chooseNewSqliteFile() : await chooseSqliteFile()
      if (path === undefined) return null
      if (mode === 'create') await createSqliteFile(path)
      const problem = await sqliteFileProblem(path)
      if (problem) throw new Error(problem)
      await allowSqlitePath(path)
      return path
    },
    'ketrel:sqlite:backupCopy': async () => {
      const source = session.retainedSession
      if (source?.engine !== 'sqlite') throw new Error('No SQLite database is open.')
      const { database } = source.config
      const name = basename(database).replace(/\.[^.]*$/, '') || 'database'
      const filePath = await shell.dialogs.chooseSave({
        title: 'Export database file copy',
        suggestedPath: `${name}-copy.db`,
        filters: SQLITE_COPY,
      })
      if (filePath === undefined) return null
      if (await isSameFile(filePath, database)) {
        throw new Error('Choose a different file than the database itself.')
      }
      // The dialog may have been open for long, and the copy must be of the database that was asked for.
      if (session.retainedSession !== source) throw new Error('No SQLite database is open.')
      const copy = await session.callWorker({ kind: 'sqliteBackup', filePath }, 'sqliteBackupDone')
      return { filePath: copy.filePath, bytes: copy.bytes }
    },
  } satisfies Handlers

  /** Where a profile leads is up to the workspace's files, not to what the page sends. */
  function workspaceProfile(sent: unknown): ConnectionConfig | null {
    const id = optText(obj(sent).id)
    return id && parseWorkspaceConnectionId(id) ? vault.getFullConnection(id) : null
  }

  function remember(config: ConnectionConfig): void {
    try {
      vault.saveConnection(config)
    } catch (error) {
      logger.error('[ketrel] vault save failed (non-fatal):', error)
    }
  }

  function chooseNewSqliteFile(): Promise<string | undefined> {
    return shell.dialogs.chooseSave({
      title: 'Create a SQLite database',
      suggestedPath: 'database.db',
      filters: SQLITE_FILES,
    })
  }

  async function chooseSqliteFile(): Promise<string | undefined> {
    const [path] = await shell.dialogs.chooseOpen({
      title: 'Open a SQLite database',
      kind: 'file',
      showHidden: true,
      filters: SQLITE_FILES,
    })
    return path
  }
}

function connectResult(connected: Connected): ConnectResult {
  const { serverVersion, engine, connectionGen, pooling, backslashEscapes, usesTls } = connected
  return { serverVersion, engine, connectionGen, pooling, backslashEscapes, usesTls }
}
