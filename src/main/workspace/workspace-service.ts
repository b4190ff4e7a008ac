// The one open workspace: what is in it, how its profiles connect, and how its files change without losing what
// somebody else wrote meanwhile. Whoever opens a folder has the user's approval.

import { existsSync, realpathSync, statSync, unlinkSync } from 'node:fs'
import { basename } from 'node:path'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { opensFile } from '../../shared/engines/engine-facts'
import { errorText } from '../../shared/errors/error-text'
import {
  parseWorkspaceConnectionId,
  workspaceConnectionId,
} from '../../shared/workspace/workspace-connection-id'
import type {
  NotebookSchema,
  QueryWriteSchema,
  SnippetSchema,
  WorkspaceProfileConfig,
  WorkspaceProfileView,
  WorkspaceQuery,
  WorkspaceSnapshot,
  WorkspaceWriteResult,
} from '../../shared/workspace/workspace-files'
import { acceptDataFiles } from '../connections/data-files'
import { allowSqlitePath } from '../connections/sqlite-files'
import { logger } from '../log/logger'
import { assertFileName, assertQueryPath, confinePath } from './confine-path'
import { type WorkspaceProfile } from './connections-file'
import { NOTEBOOK_SUFFIX, parseNotebookFile, serializeNotebookFile } from './notebook-file'
import {
  keepProfilePassword,
  passwordState,
  profilePassword,
  type ProfileSecrets,
} from './profile-passwords'
import { newQueryPath, parseQueryFile, serializeQueryFile } from './query-file'
import { KnownEntries, readProfiles, readWorkspace, WORKSPACE_FOLDER } from './read-workspace'
import { resolveProfile, summarizeProfile } from './resolve-profile'
import { slugify } from './slugify'
import { serializeSnippetsFile } from './snippets-file'
import { acceptStartupSql, unacceptedStartupSql } from './startup-sql'
import {
  MAX_WORKSPACE_FILE_BYTES,
  readTextFile,
  revisionOf,
  sha1,
  writeTextFile,
} from './text-file'
import { watchWorkspace } from './watch-workspace'

interface Parts {
  readonly secrets: ProfileSecrets
  readonly env?: Readonly<Record<string, string | undefined>>
  /** Called after others changed the workspace's files; with null when these cannot be read. */
  readonly onChange: (snapshot: WorkspaceSnapshot | null) => void
}

interface OpenWorkspace {
  readonly root: string // without links, so that one folder has one id
  readonly id: string
  readonly known: KnownEntries
  readonly stopWatching: () => void
}

interface Overwriting {
  /** The revision that the caller's changes were made to; null for a new file. */
  readonly baseRev?: string | null | undefined
  readonly overwrite?: boolean | undefined
}

type Written = { ok: true; rev: string } | Extract<WorkspaceWriteResult, { ok: false }>

/** The revision of a file that cannot be read. No text has it, so the file always counts as changed. */
const UNREADABLE_REV = 'unreadable'

export class WorkspaceService {
  readonly #parts: Parts
  #open: OpenWorkspace | undefined

  constructor(parts: Parts) {
    this.#parts = parts
  }

  get root(): string | undefined {
    return this.#open?.root
  }

  open(folder: string): WorkspaceSnapshot {
    if (folder.includes('\0')) throw new Error('Invalid folder')
    const root = realpathSync(folder)
    if (!statSync(root).isDirectory()) throw new Error('Not a folder')
    this.close()
    const stopWatching = watchWorkspace(root, () => this.#parts.onChange(this.current()))
    this.#open = { root, id: sha1(root).slice(0, 12), known: new KnownEntries(), stopWatching }
    try {
      return this.snapshot()
    } catch (error) {
      this.#parts.onChange(null) // the former workspace is closed all the same
      throw error
    }
  }

  close(): void {
    this.#open?.stopWatching()
    this.#open = undefined
  }

  /** Null when none is open, and when it cannot be read. */
  current(): WorkspaceSnapshot | null {
    if (!this.#open) return null
    try {
      return this.snapshot()
    } catch (error) {
      logger.warn('[ketrel] workspace snapshot failed:', error)
      return null
    }
  }

  snapshot(): WorkspaceSnapshot {
    const { root, id, known } = this.#needOpen()
    const { profiles, ...content } = readWorkspace(root, known)
    return {
      ...{ id, name: basename(root), root },
      profiles: profiles.map((profile) => this.#view(profile)),
      ...content,
    }
  }

  /** Returns a profile for the page, without its password. */
  profileConfig(profileId: string): WorkspaceProfileConfig {
    const config = this.#config(profileId)
    return { config, needsPassword: passwordState(this.#parts.secrets, config).needsPassword }
  }

  /** Returns a profile with its password, or undefined for an id that is no workspace's. */
  connectConfig(connectionId: string): ConnectionConfig | undefined {
    const wanted = parseWorkspaceConnectionId(connectionId)
    if (!wanted) return undefined
    if (wanted.workspaceId !== this.#open?.id) throw new Error('That workspace is not open')
    const config = this.#config(wanted.profileId)
    if (this.unacceptedStartupSql(wanted.profileId) !== undefined) {
      throw new Error(
        `${config.name} runs SQL when it connects, which you have not accepted yet. ` +
          'Connect it from the workspace to read it.',
      )
    }
    return { ...config, password: profilePassword(this.#parts.secrets, config) }
  }

  /** Returns the SQL that a profile runs when it connects, if the user has to read it before. */
  unacceptedStartupSql(profileId: string): string | undefined {
    const written = this.#profile(profileId).bootstrapSql
    return unacceptedStartupSql(this.#parts.secrets, this.#config(profileId), written)
  }

  acceptStartupSql(profileId: string, sql: string): void {
    acceptStartupSql(this.#parts.secrets, this.#connectionId(profileId), sql)
  }

  setPassword(profileId: string, password: string): void {
    keepProfilePassword(this.#parts.secrets, this.#config(profileId), password)
  }

  writeQuery({ path, folder = '', ...query }: QueryWriteSchema): WorkspaceWriteResult {
    if (path !== undefined) assertQueryPath(path)
    const isTaken = (wanted: string) => existsSync(this.#path('queries', wanted))
    const target = path ?? newQueryPath(query.name, folder, isTaken)
    const written = write(this.#path('queries', target), serializeQueryFile(query), query)
    return written.ok ? { ...written, path: target } : written
  }

  /** Reads the query from its file. Returns null when the file is missing or cannot be read. */
  readQuery(path: string): WorkspaceQuery | null {
    assertQueryPath(path)
    const found = readTextFile(this.#path('queries', path))
    if (found.state !== 'read') return null
    return { ...parseQueryFile(path, found.text), rev: revisionOf(found.text) }
  }

  deleteQuery(path: string): void {
    assertQueryPath(path)
    const file = this.#path('queries', path)
    if (existsSync(file)) unlinkSync(file) // `rmSync` hides why it may not
  }

  writeSnippets(snippets: readonly SnippetSchema[], how: Overwriting): WorkspaceWriteResult {
    const path = 'snippets.json'
    const written = write(this.#path(path), serializeSnippetsFile(snippets), how)
    return written.ok ? { ...written, path } : written
  }

  /** Saves a notebook. It is new when `file` is null. */
  writeNotebook(
    notebook: NotebookSchema,
    file: string | null,
    how: Overwriting,
  ): WorkspaceWriteResult {
    if (file !== null) assertFileName(file, NOTEBOOK_SUFFIX)
    const name = file ?? this.#newNotebookFile(notebook.name)
    const written = write(this.#path('notebooks', name), serializeNotebookFile(notebook), how)
    return written.ok ? { ...written, path: name, file: name } : written
  }

  /** Null when it is missing or no notebook. */
  readNotebook(file: string): NotebookSchema | null {
    assertFileName(file, NOTEBOOK_SUFFIX)
    const found = readTextFile(this.#path('notebooks', file))
    return (found.state === 'read' && parseNotebookFile(found.text)) || null
  }

  #needOpen(): OpenWorkspace {
    if (!this.#open) throw new Error('No workspace is open')
    // After the folder was moved, a write would create it again with only one file in it.
    if (!existsSync(this.#open.root)) {
      throw new Error(`The workspace folder ${this.#open.root} is not there any more`)
    }
    return this.#open
  }

  /** Returns the path of a file below `.ketrel`. Throws when it leads out of there. */
  #path(...[first, second]: [string, string?]): string {
    const folder = confinePath(this.#needOpen().root, WORKSPACE_FOLDER)
    const path = confinePath(folder, first)
    return second === undefined ? path : confinePath(path, second)
  }

  #newNotebookFile(name: string): string {
    const stem = slugify(name)
    let file = `${stem}${NOTEBOOK_SUFFIX}`
    for (let number = 2; existsSync(this.#path('notebooks', file)); number++) {
      file = `${stem}-${number}${NOTEBOOK_SUFFIX}`
    }
    return file
  }

  #connectionId(profileId: string): string {
    return workspaceConnectionId(this.#needOpen().id, profileId)
  }

  #profile(profileId: string): WorkspaceProfile {
    const profile = readProfiles(this.#path('.')).find(({ id }) => id === profileId)
    if (!profile) throw new Error(`No workspace connection "${profileId}"`)
    return profile
  }

  #config(profileId: string): ConnectionConfig {
    const resolved = resolveProfile(this.#profile(profileId), this.#parts.env ?? process.env)
    const config = { id: this.#connectionId(profileId), ...resolved, password: '' }
    return opensFile(config.engine) ? this.#withOwnFile(config) : config
  }

  /** Allows a database file of the team. The user need not choose it, since they have opened its folder. */
  #withOwnFile(config: ConnectionConfig): ConnectionConfig {
    const database = confinePath(this.#needOpen().root, config.database)
    if (config.engine === 'sqlite') allowSqlitePath(database)
    else acceptDataFiles([database])
    return { ...config, database }
  }

  #view(profile: WorkspaceProfile): WorkspaceProfileView {
    const { id, name, engine, group, tag, readOnly } = profile
    const about = { id, engine, readOnly, ...(group && { group }), ...(tag && { tag }) }
    try {
      const resolved = resolveProfile(profile, this.#parts.env ?? process.env)
      const target = { ...resolved, id: this.#connectionId(id) }
      const password = passwordState(this.#parts.secrets, target)
      return {
        ...about,
        ...password,
        name: resolved.name,
        summary: summarizeProfile(resolved),
      }
    } catch (error) {
      const password = { hasPassword: false, needsPassword: !opensFile(engine) }
      return { ...about, ...password, name, summary: '', error: errorText(error) }
    }
  }
}

/** Writes a file, unless that would replace a version that the caller has not seen. */
function write(path: string, text: string, { baseRev, overwrite = false }: Overwriting): Written {
  // We do not read larger files, so it would be gone from the workspace.
  if (Buffer.byteLength(text) > MAX_WORKSPACE_FILE_BYTES) {
    throw new Error('A workspace file can hold at most 1 MiB. Nothing was saved.')
  }
  const rev = revisionOf(text)
  const found = readTextFile(path)
  const currentRev = found.state === 'read' ? revisionOf(found.text) : undefined
  const isSeen = currentRev === rev || (currentRev !== undefined && currentRev === baseRev)
  if (found.state !== 'missing' && !isSeen && !overwrite) {
    return { ok: false, conflict: true, currentRev: currentRev ?? UNREADABLE_REV }
  }
  if (currentRev !== rev) writeTextFile(path, text)
  return { ok: true, rev }
}
