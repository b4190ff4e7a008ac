// Takes what links and the command line ask for to the page, or keeps it until there is one. Nothing connects or
// is imported here: the page offers it, and the user decides.

import { basename, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { files, type FileFacts } from '../../desktop/files/in-file-process'
import { engineForScheme, prefillFromConnectionUrl } from '../../shared/connections/connection-url'
import { dataFileKind, formatFromPath } from '../../shared/data-files/data-file-kind'
import { engineCaps } from '../../shared/engines/engine-caps'
import { ENGINES } from '../../shared/engines/engine-facts'
import { errorText } from '../../shared/errors/error-text'
import { isDeepLink, parseDeepLink } from '../../shared/workspace/deep-link'
import type { LaunchAction } from '../../shared/workspace/launch-action'
import type { AppContext } from '../app-context'
import { acceptDataFiles } from '../connections/data-files'
import { allowSqlitePath, sqliteFileProblem } from '../connections/sqlite-files'
import { allowImportPath } from '../imports/import-files'
import { logger } from '../log/logger'
import { launchRequests, type LaunchRequest } from './launch-requests'

type ImportRequest = Extract<LaunchRequest, { kind: 'import' }>

interface Parts {
  readonly shell: Pick<AppContext['shell'], 'lendFile'> & {
    readonly dialogs: Pick<AppContext['shell']['dialogs'], 'ask'>
  }
  readonly push: AppContext['push']
  /** Opens the workspace and adds it to the recent ones. Fails when it cannot be opened. */
  readonly openWorkspace: (path: string) => Promise<void>
}

/**
 * Characters to replace in a path that the user is asked about. With line ends, a link could write its own words
 * into the question and push ours out of sight.
 */
const INVISIBLE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu

const TABLE_NAME = /^(?:([A-Za-z_][\w$]{0,127})\.)?([A-Za-z_][\w$]{0,127})$/

export class LaunchRouter {
  readonly #parts: Parts
  #pending: LaunchAction[] = []
  #pageListens = false

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** Returns the actions that wait for the page, which from now on hears of every new one at once. */
  takePending(): LaunchAction[] {
    this.#pageListens = true
    return this.#pending.splice(0)
  }

  /** Keeps further actions until the next page asks for them. */
  pageGone(): void {
    this.#pageListens = false
  }

  /** Answers the arguments of a launch. Never rejects: what goes wrong is shown in the window. */
  async handleArguments(args: readonly string[], workingFolder: string): Promise<void> {
    for (const request of launchRequests(args)) {
      try {
        await this.#handle(request, workingFolder)
      } catch (error) {
        this.#fail(errorText(error))
      }
    }
  }

  /** Opens them together, as data to query and as scripts to edit. */
  async openFiles(paths: readonly string[]): Promise<void> {
    const [only = '', ...others] = paths
    const isUnknown = !isScript(only) && !dataFileKind(only)
    // The database of a program may have any name, or one that only this program knows.
    if (others.length === 0 && isUnknown && !(await sqliteFileProblem(only))) {
      return this.#proposeSqlite(only)
    }
    const data = await acceptDataFiles(paths.filter((path) => !isScript(path)))
    const scripts = paths.filter(isScript).map((path) => this.#parts.shell.lendFile(path))
    this.#deliver({ kind: 'files', data, scripts })
  }

  async #handle(request: LaunchRequest, workingFolder: string): Promise<void> {
    switch (request.kind) {
      case 'link':
        return this.#handleLink(request.link)
      case 'open':
        return this.#openTargets(request.targets, workingFolder)
      case 'import':
        return this.#import(request, workingFolder)
    }
  }

  async #handleLink(link: string): Promise<void> {
    const parsed = parseDeepLink(link)
    logger.info('[ketrel] deep link received:', parsed.kind) // its address may hold a password
    if (parsed.kind === 'invalid') return this.#fail(parsed.message)
    if (parsed.kind === 'connect') return this.#deliver(parsed)
    const path = resolve(parsed.path) // what leads to the same folder would only hide its name
    if (await this.#trusts(path)) await this.#openWorkspace(path)
  }

  #deliver(action: LaunchAction): void {
    if (this.#pageListens) this.#parts.push('ketrel:launch:action', action)
    else this.#pending.push(action)
  }

  #fail(message: string): void {
    this.#deliver({ kind: 'error', message })
  }

  async #trusts(path: string): Promise<boolean> {
    const answer = await this.#parts.shell.dialogs.ask({
      kind: 'question',
      title: 'A link wants to open a workspace folder in Ketrel.',
      text: `${path.replace(INVISIBLE, '\uFFFD')}\n\nOnly open folders you trust: a workspace can define connections and queries.`,
      buttons: ['Cancel', 'Open workspace'],
      defaultButton: 0,
      dismissButton: 0,
    })
    return answer === 1
  }

  async #openWorkspace(path: string): Promise<void> {
    try {
      await this.#parts.openWorkspace(path)
      this.#deliver({ kind: 'workspace' })
    } catch (error) {
      this.#fail(`Could not open the workspace folder: ${errorText(error)}`)
    }
  }

  async #openTargets(targets: readonly string[], workingFolder: string): Promise<void> {
    const [only = '', ...others] = targets
    if (others.length === 0) return this.#openTarget(only.trim(), workingFolder)
    await this.openFiles(targets.map((target) => pathOf(target, workingFolder)))
  }

  async #openTarget(target: string, workingFolder: string): Promise<void> {
    if (isDeepLink(target)) return this.#handleLink(target)
    const [, scheme = ''] = /^([^:/]+):\/\//.exec(target) ?? []
    if (engineForScheme(scheme)) {
      return this.#deliver({ kind: 'connect', prefill: prefillFromConnectionUrl(target) })
    }

    const path = pathOf(target, workingFolder)
    const found = await factsOf(path)
    if (!found) return this.#fail(`Nothing to open at ${path}`)
    // A folder opens without a question, since the user named it on their own command line.
    if (found.isFolder) return this.#openWorkspace(path)
    await this.openFiles([path])
  }

  async #proposeSqlite(path: string): Promise<void> {
    const name = basename(path)
    await allowSqlitePath(path)
    const file = { engine: 'sqlite', host: 'localhost', port: ENGINES.sqlite.port } as const
    const rest = { user: '', password: '', ssl: false, readOnly: false }
    this.#deliver({ kind: 'connect', prefill: { name, ...file, database: path, ...rest } })
  }

  async #import({ file, into, table: named }: ImportRequest, workingFolder: string): Promise<void> {
    const path = resolve(workingFolder, file)
    const [, schema, table] = TABLE_NAME.exec(named.trim()) ?? []
    if (!table) return this.#fail(`"${named}" is not a table name`)
    const found = await factsOf(path)
    if (!found?.isFile) return this.#fail(`Cannot read ${path}`)
    const prefill = prefillFromConnectionUrl(into)
    const engine = prefill.engine ?? 'postgres'
    if (!engineCaps(engine).structureEditor) {
      return this.#fail(
        `Files cannot be imported into ${ENGINES[engine].label}, only into PostgreSQL.`,
      )
    }
    await allowImportPath(path)
    this.#deliver({
      kind: 'import',
      file: { path, name: basename(path), size: found.size, format: formatFromPath(path) ?? null },
      into: prefill,
      ...(schema && { schema }),
      table,
    })
  }
}

function isScript(path: string): boolean {
  return /\.sql$/i.test(path)
}

/** File managers name a file by its path or by its address. */
function pathOf(target: string, workingFolder: string): string {
  return /^file:\/\//i.test(target) ? fileURLToPath(target) : resolve(workingFolder, target)
}

/** Undefined when nothing is there. */
async function factsOf(path: string): Promise<FileFacts | undefined> {
  try {
    return await files.stat(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESILENT') throw error
    return undefined
  }
}
