// The files of a workspace, as they are read and written in the file process. A team may keep its folder on a
// network share, where each of them can take its time.

import { existsSync, realpathSync, statSync, unlinkSync } from 'node:fs'
import { basename } from 'node:path'
import { reasonOf } from '../../desktop/dialogs/disk-failure'
import { stillWorking } from '../../desktop/files/still-working'
import type {
  NotebookSchema,
  QueryWriteSchema,
  SnippetSchema,
  WorkspaceQuery,
  WorkspaceWriteResult,
} from '../../shared/workspace/workspace-files'
import { assertFileName, assertQueryPath, confinePath } from './confine-path'
import { NOTEBOOK_SUFFIX, parseNotebookFile, serializeNotebookFile } from './notebook-file'
import { newQueryPath, parseQueryFile, serializeQueryFile } from './query-file'
import {
  KnownEntries,
  readProfiles,
  readWorkspace,
  WORKSPACE_FOLDER,
  type WorkspaceContent,
} from './read-workspace'
import { slugify } from './slugify'
import { serializeSnippetsFile } from './snippets-file'
import { MAX_WORKSPACE_FILE_BYTES, readTextFile, revisionOf, writeTextFile } from './text-file'

export interface Overwriting {
  /** The revision that the caller's changes were made to; null for a new file. */
  readonly baseRev?: string | null | undefined
  readonly overwrite?: boolean | undefined
}

type Written = { ok: true; rev: string } | Extract<WorkspaceWriteResult, { ok: false }>

/** The revision of a file that cannot be read. No text has it, so the file always counts as changed. */
const UNREADABLE_REV = 'unreadable'

/** What this process has read of each workspace. */
const known = new Map<string, KnownEntries>()

/** Returns the folder's path without links, so that one folder has one id. */
export function openFolder(folder: string): string {
  const root = realpathSync(folder)
  if (!statSync(root).isDirectory()) throw new Error('Not a folder')
  return root
}

export function readContent(root: string): WorkspaceContent {
  assertThere(root)
  const entries = known.get(root) ?? new KnownEntries()
  known.clear() // only one is open at a time
  known.set(root, entries)
  return readWorkspace(root, entries)
}

export function readProfilesOf(root: string): WorkspaceContent['profiles'] {
  return readProfiles(pathIn(root, '.'))
}

/** Returns the whole paths of files in the workspace, or why one of them cannot be used. */
export function ownPaths(root: string, paths: readonly string[]): (string | Error)[] {
  return paths.map((path) => {
    try {
      return confinePath(root, path)
    } catch (error) {
      return error as Error
    }
  })
}

export function writeQuery(
  root: string,
  { path, folder = '', ...query }: QueryWriteSchema,
): WorkspaceWriteResult {
  if (path !== undefined) assertQueryPath(path)
  const isTaken = (wanted: string) => existsSync(pathIn(root, 'queries', wanted))
  const target = path ?? newQueryPath(query.name, folder, isTaken)
  const written = write(pathIn(root, 'queries', target), serializeQueryFile(query), query)
  return written.ok ? { ...written, path: target } : written
}

/** Reads the query from its file. Returns null when the file is missing or cannot be read. */
export function readQuery(root: string, path: string): WorkspaceQuery | null {
  assertQueryPath(path)
  const found = readTextFile(pathIn(root, 'queries', path))
  if (found.state !== 'read') return null
  return { ...parseQueryFile(path, found.text), rev: revisionOf(found.text) }
}

export function deleteQuery(root: string, path: string): void {
  assertQueryPath(path)
  const file = pathIn(root, 'queries', path)
  if (existsSync(file)) unlinkSync(file) // `rmSync` hides why it may not
}

export function writeSnippets(
  root: string,
  snippets: readonly SnippetSchema[],
  how: Overwriting,
): WorkspaceWriteResult {
  const path = 'snippets.json'
  const written = write(pathIn(root, path), serializeSnippetsFile(snippets), how)
  return written.ok ? { ...written, path } : written
}

/** Saves a notebook. It is new when `file` is null. */
export function writeNotebook(
  root: string,
  notebook: NotebookSchema,
  file: string | null,
  how: Overwriting,
): WorkspaceWriteResult {
  if (file !== null) assertFileName(file, NOTEBOOK_SUFFIX)
  const name = file ?? newNotebookFile(root, notebook.name)
  const written = write(pathIn(root, 'notebooks', name), serializeNotebookFile(notebook), how)
  return written.ok ? { ...written, path: name, file: name } : written
}

/** Null when it is missing or no notebook. */
export function readNotebook(root: string, file: string): NotebookSchema | null {
  assertFileName(file, NOTEBOOK_SUFFIX)
  const found = readTextFile(pathIn(root, 'notebooks', file))
  return (found.state === 'read' && parseNotebookFile(found.text)) || null
}

/** After the folder was moved, a write would create it again with only one file in it. */
function assertThere(root: string): void {
  stillWorking()
  if (!existsSync(root)) throw new Error(`The workspace folder ${root} is not there any more`)
}

/** Returns the path of a file below `.ketrel`. Throws when it leads out of there. */
function pathIn(root: string, first: string, second?: string): string {
  assertThere(root)
  const folder = confinePath(root, WORKSPACE_FOLDER)
  const path = confinePath(folder, first)
  return second === undefined ? path : confinePath(path, second)
}

function newNotebookFile(root: string, name: string): string {
  const stem = slugify(name)
  let file = `${stem}${NOTEBOOK_SUFFIX}`
  for (let number = 2; existsSync(pathIn(root, 'notebooks', file)); number++) {
    file = `${stem}-${number}${NOTEBOOK_SUFFIX}`
  }
  return file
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
  const isMissing = found.state === 'missing'
  // A file that the caller has read and that is gone was renamed or deleted by somebody.
  const isSeen = isMissing
    ? baseRev == null
    : currentRev !== undefined && [rev, baseRev].includes(currentRev)
  if (!isSeen && !overwrite) {
    const now = isMissing ? null : (currentRev ?? UNREADABLE_REV)
    return { ok: false, conflict: true, currentRev: now }
  }
  if (currentRev !== rev) {
    try {
      writeTextFile(path, text)
    } catch (cause) {
      throw new Error(`${basename(path)} cannot be written: ${reasonOf(cause)}.`, { cause })
    }
  }
  return { ok: true, rev }
}
