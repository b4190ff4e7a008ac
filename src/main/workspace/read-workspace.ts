// Reads the shared files of a workspace. They come from other people, so whatever is broken is named or left
// out, and the rest loads.

import { readdirSync, type Dirent } from 'node:fs'
import { join } from 'node:path'
import { errorText } from '../../shared/errors/error-text'
import type {
  SnippetSchema,
  WorkspaceNotebookEntry,
  WorkspaceQuery,
} from '../../shared/workspace/workspace-files'
import { confinePath } from './confine-path'
import { parseConnectionsFile, type WorkspaceProfile } from './connections-file'
import { NOTEBOOK_SUFFIX, parseNotebookFile } from './notebook-file'
import { parseQueryFile } from './query-file'
import { parseSnippetsFile } from './snippets-file'
import { readTextFile, revisionOf } from './text-file'

export const WORKSPACE_FOLDER = '.ketrel'
const MOST_FILES = 2_000

const order = new Intl.Collator()

export interface WorkspaceContent {
  readonly profiles: WorkspaceProfile[]
  readonly queries: WorkspaceQuery[]
  readonly snippets: SnippetSchema[]
  readonly snippetsRev: string // empty without a readable file
  readonly notebooks: WorkspaceNotebookEntry[]
  readonly problems: string[]
}

/** Throws only when the folder itself cannot be read; without one the workspace is empty. */
export function readWorkspace(root: string): WorkspaceContent {
  const folder = confinePath(root, WORKSPACE_FOLDER)
  entriesOf(folder)
  const problems: string[] = []
  const profiles = readProfiles(folder, problems)
  const queries = readQueries(folder, problems)
  const snippetsText = readShared(folder, 'snippets.json', problems)
  const parsed = snippetsText === undefined ? undefined : parseSnippetsFile(snippetsText)
  problems.push(...(parsed?.problems ?? []))
  return {
    profiles,
    queries,
    snippets: parsed?.snippets ?? [],
    snippetsRev: snippetsText === undefined ? '' : revisionOf(snippetsText),
    notebooks: readNotebooks(folder, problems),
    problems,
  }
}

export function readProfiles(folder: string, problems: string[] = []): WorkspaceProfile[] {
  const text = readShared(folder, 'connections.json', problems)
  if (text === undefined) return []
  const parsed = parseConnectionsFile(text)
  problems.push(...parsed.problems)
  return parsed.profiles
}

function readShared(folder: string, name: string, problems: string[]): string | undefined {
  try {
    const file = readTextFile(confinePath(folder, name))
    if (file.state === 'read') return file.text
    if (file.state === 'unreadable') problems.push(`${name} ${file.reason}`)
  } catch (error) {
    problems.push(`${name}: ${errorText(error)}`) // a link that leads elsewhere
  }
  return undefined
}

/** Links are skipped, as they may lead elsewhere or in a circle. */
function readQueries(folder: string, problems: string[]): WorkspaceQuery[] {
  const queries: WorkspaceQuery[] = []
  const visit = (folderPath: string): boolean => {
    for (const entry of listed(folder, `queries/${folderPath}`, problems)) {
      if (queries.length === MOST_FILES) {
        problems.push(`More than ${MOST_FILES} query files; the rest are ignored`)
        return false
      }
      const path = `${folderPath}${entry.name}`
      if (entry.isDirectory()) {
        if (!visit(`${path}/`)) return false
      } else if (entry.isFile() && /\.sql$/i.test(entry.name)) {
        const file = readTextFile(join(folder, 'queries', path))
        if (file.state === 'unreadable') problems.push(`${path} ${file.reason}`)
        if (file.state !== 'read') continue
        queries.push({ ...parseQueryFile(path, file.text), rev: revisionOf(file.text) })
      }
    }
    return true
  }
  visit('')
  return queries.sort((a, b) => order.compare(a.path, b.path))
}

function readNotebooks(folder: string, problems: string[]): WorkspaceNotebookEntry[] {
  return listed(folder, 'notebooks', problems)
    .filter((entry) => entry.isFile() && entry.name.endsWith(NOTEBOOK_SUFFIX))
    .map(({ name }) => name)
    .sort()
    .slice(0, MOST_FILES)
    .flatMap((name) => {
      const file = readTextFile(join(folder, 'notebooks', name))
      const notebook = file.state === 'read' ? parseNotebookFile(file.text) : undefined
      if (file.state !== 'read' || !notebook) return []
      const { cells, ...about } = notebook
      return [{ file: name, ...about, cellCount: cells.length, rev: revisionOf(file.text) }]
    })
}

function listed(folder: string, path: string, problems: string[]): Dirent[] {
  try {
    return entriesOf(confinePath(folder, path))
  } catch (error) {
    problems.push(`${path.replace(/\/$/, '')}: ${errorText(error)}`)
    return []
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if ((error as { code?: unknown }).code === 'ENOENT') return []
    throw error
  }
}
