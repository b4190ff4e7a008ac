// The one open workspace: what is in it, how its profiles connect, and how its files change without losing what
// somebody else wrote meanwhile. Whoever opens a folder has the user's approval.

import { basename } from 'node:path'
import { inFileProcess } from '../../desktop/files/in-file-process'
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
import { type WorkspaceProfile } from './connections-file'
import {
  keepProfilePassword,
  passwordState,
  profilePassword,
  type ProfileSecrets,
} from './profile-passwords'
import { resolveProfile, summarizeProfile, type ResolvedProfile } from './resolve-profile'
import { acceptValues, unacceptedValues, type SentValues } from './sent-values'
import { acceptStartupSql, unacceptedStartupSql } from './startup-sql'
import { sha1 } from './text-file'
import { watchWorkspace } from './watch-workspace'
import type * as workspaceDisk from './workspace-disk'
import type { Overwriting } from './workspace-disk'

const disk = inFileProcess<typeof workspaceDisk>('workspace')

interface Parts {
  readonly secrets: ProfileSecrets
  readonly env?: Readonly<Record<string, string | undefined>>
  /** Called after others changed the workspace's files; with null when these cannot be read. */
  readonly onChange: (snapshot: WorkspaceSnapshot | null) => void
}

interface OpenWorkspace {
  readonly root: string // without links, so that one folder has one id
  readonly id: string
  readonly stopWatching: () => void
  /** As the files said when they were last read. What the user sees and what connects are thus the same. */
  profiles: readonly WorkspaceProfile[]
  /** The database files of the profiles, or why one cannot be used, by the profile's id. */
  ownFiles: ReadonlyMap<string, string | Error>
}

export class WorkspaceService {
  readonly #parts: Parts
  #open: OpenWorkspace | undefined
  #lastTurn: Promise<unknown> = Promise.resolve()

  constructor(parts: Parts) {
    this.#parts = parts
  }

  get root(): string | undefined {
    return this.#open?.root
  }

  open(folder: string): Promise<WorkspaceSnapshot> {
    return this.#inTurn(async () => {
      if (folder.includes('\0')) throw new Error('Invalid folder')
      const root = await disk.openFolder(folder)
      const stopWatching = await watchWorkspace(root, () => void this.#tellChange())
      this.close()
      const id = sha1(root).slice(0, 12)
      this.#open = { root, id, stopWatching, profiles: [], ownFiles: new Map() }
      try {
        return await this.#read()
      } catch (error) {
        this.#parts.onChange(null) // the former workspace is closed all the same
        throw error
      }
    })
  }

  close(): void {
    this.#open?.stopWatching()
    this.#open = undefined
  }

  /** Null when none is open, and when it cannot be read. Fails while its drive doesn't answer. */
  async current(): Promise<WorkspaceSnapshot | null> {
    try {
      return await this.#inTurn(async () => (this.#open ? this.#read() : null))
    } catch (error) {
      logger.warn('[ketrel] workspace snapshot failed:', error)
      if ((error as { code?: unknown }).code === 'ESILENT') throw error
      return null
    }
  }

  snapshot(): Promise<WorkspaceSnapshot> {
    return this.#inTurn(() => this.#read())
  }

  /** Reads a profile from its file for the page, without its password. */
  profileConfig(profileId: string): Promise<WorkspaceProfileConfig> {
    return this.#inTurn(async () => {
      const open = this.#needOpen()
      await this.#keepProfiles(open, await disk.readProfilesOf(open.root))
      const config = this.#config(profileId)
      return { config, needsPassword: passwordState(this.#parts.secrets, config).needsPassword }
    })
  }

  /** Returns a profile with its password, or undefined for an id that is no workspace's. */
  connectConfig(connectionId: string): ConnectionConfig | undefined {
    const wanted = parseWorkspaceConnectionId(connectionId)
    if (!wanted) return undefined
    if (wanted.workspaceId !== this.#open?.id) throw new Error('That workspace is not open')
    const config = this.#config(wanted.profileId)
    if (this.unacceptedValues(wanted.profileId) !== undefined) {
      throw new Error(
        `${config.name} sends values of this machine to its server, which you have not accepted yet. ` +
          'Connect it from the workspace to see which.',
      )
    }
    if (this.unacceptedStartupSql(wanted.profileId) !== undefined) {
      throw new Error(
        `${config.name} runs SQL when it connects, which you have not accepted yet. ` +
          'Connect it from the workspace to read it.',
      )
    }
    return { ...config, password: profilePassword(this.#parts.secrets, config) }
  }

  /** Returns the values of this machine that a profile sends to its server, if the user has to accept them before. */
  unacceptedValues(profileId: string): SentValues | undefined {
    const profile = this.#profile(profileId)
    return unacceptedValues(this.#parts.secrets, this.#config(profileId), profile, this.#env)
  }

  acceptValues(profileId: string, values: SentValues): void {
    acceptValues(this.#parts.secrets, this.#connectionId(profileId), values)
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

  writeQuery(query: QueryWriteSchema): Promise<WorkspaceWriteResult> {
    return this.#inTurn(() => disk.writeQuery(this.#needOpen().root, query))
  }

  /** Reads the query from its file. Returns null when the file is missing or cannot be read. */
  readQuery(path: string): Promise<WorkspaceQuery | null> {
    return this.#inTurn(() => disk.readQuery(this.#needOpen().root, path))
  }

  deleteQuery(path: string): Promise<void> {
    return this.#inTurn(() => disk.deleteQuery(this.#needOpen().root, path))
  }

  writeSnippets(
    snippets: readonly SnippetSchema[],
    how: Overwriting,
  ): Promise<WorkspaceWriteResult> {
    return this.#inTurn(() => disk.writeSnippets(this.#needOpen().root, snippets, how))
  }

  /** Saves a notebook. It is new when `file` is null. */
  writeNotebook(
    notebook: NotebookSchema,
    file: string | null,
    how: Overwriting,
  ): Promise<WorkspaceWriteResult> {
    return this.#inTurn(() => disk.writeNotebook(this.#needOpen().root, notebook, file, how))
  }

  /** Null when it is missing or no notebook. */
  readNotebook(file: string): Promise<NotebookSchema | null> {
    return this.#inTurn(() => disk.readNotebook(this.#needOpen().root, file))
  }

  /** Two writes at once could take the same new name, and an older answer come after a newer one. */
  #inTurn<Value>(work: () => Promise<Value>): Promise<Value> {
    const turn = this.#lastTurn.then(work)
    this.#lastTurn = turn.catch(() => {})
    return turn
  }

  async #tellChange(): Promise<void> {
    try {
      const snapshot = await this.current()
      if (this.#open) this.#parts.onChange(snapshot)
    } catch {
      // The drive doesn't answer. The page goes on with what it has.
    }
  }

  async #read(): Promise<WorkspaceSnapshot> {
    const open = this.#needOpen()
    const { profiles, ...content } = await disk.readContent(open.root)
    await this.#keepProfiles(open, profiles)
    return {
      id: open.id,
      name: basename(open.root),
      root: open.root,
      profiles: profiles.map((profile) => this.#view(profile)),
      ...content,
    }
  }

  /** Also allows the team's database files. The user need not choose them, since they have opened their folder. */
  async #keepProfiles(open: OpenWorkspace, profiles: readonly WorkspaceProfile[]): Promise<void> {
    const withFile = profiles.flatMap((profile) => {
      const resolved = opensFile(profile.engine) ? this.#resolve(profile) : undefined
      return resolved && !(resolved instanceof Error) ? [{ ...resolved, id: profile.id }] : []
    })
    const databases = withFile.map(({ database }) => database)
    const paths = databases.length > 0 ? await disk.ownPaths(open.root, databases) : []
    for (const [index, path] of paths.entries()) {
      if (typeof path !== 'string') continue
      if (withFile[index]!.engine === 'sqlite') await allowSqlitePath(path)
      else await acceptDataFiles([path])
    }
    open.profiles = profiles
    open.ownFiles = new Map(paths.map((path, index) => [withFile[index]!.id, path]))
  }

  get #env() {
    return this.#parts.env ?? process.env
  }

  #needOpen(): OpenWorkspace {
    if (!this.#open) throw new Error('No workspace is open')
    return this.#open
  }

  #connectionId(profileId: string): string {
    return workspaceConnectionId(this.#needOpen().id, profileId)
  }

  #profile(profileId: string): WorkspaceProfile {
    const profile = this.#needOpen().profiles.find(({ id }) => id === profileId)
    if (!profile) throw new Error(`No workspace connection "${profileId}"`)
    return profile
  }

  #config(profileId: string): ConnectionConfig {
    const resolved = this.#resolve(this.#profile(profileId))
    if (resolved instanceof Error) throw resolved
    const config = { id: this.#connectionId(profileId), ...resolved, password: '' }
    const database = this.#needOpen().ownFiles.get(profileId) ?? config.database
    if (database instanceof Error) throw database
    return { ...config, database }
  }

  #resolve(profile: WorkspaceProfile): ResolvedProfile | Error {
    try {
      return resolveProfile(profile, this.#env)
    } catch (error) {
      return error as Error
    }
  }

  #view(profile: WorkspaceProfile): WorkspaceProfileView {
    const { id, name, engine, group, tag, readOnly } = profile
    const about = { id, engine, readOnly, ...(group && { group }), ...(tag && { tag }) }
    const resolved = this.#resolve(profile)
    if (resolved instanceof Error) {
      const password = { hasPassword: false, needsPassword: !opensFile(engine) }
      return { ...about, ...password, name, summary: '', error: errorText(resolved) }
    }
    const target = { ...resolved, id: this.#connectionId(id) }
    const password = passwordState(this.#parts.secrets, target)
    return { ...about, ...password, name: resolved.name, summary: summarizeProfile(resolved) }
  }
}
