// Reads the shared files of a workspace. They come from other people, so whatever is broken is named or left
// out, and the rest loads.

import { readdirSync, type Dirent } from 'node:fs'
import { join } from 'node:path'
import { stillWorking } from '../../desktop/files/still-working'
import { errorText } from '../../shared/errors/error-text'
import type {
  SnippetSchema,
  WorkspaceNotebookEntry,
  WorkspaceQueryEntry,
} from '../../shared/workspace/workspace-files'
import { confinePath } from './confine-path'
import { parseConnectionsFile, type WorkspaceProfile } from './connections-file'
import { KnownFiles } from './known-files'
import { NOTEBOOK_SUFFIX, parseNotebookFile } from './notebook-file'
import { parseQueryFile } from './query-file'
import { parseSnippetsFile } from './snippets-file'
import { readTextFile, revisionOf } from './text-file'

export const WORKSPACE_FOLDER = '.ketrel'
/**
 * Counted separately for queries and notebooks.
 */
const MOST_FILES = 2_000

const order = new Intl.Collator()

export interface WorkspaceContent {
  readonly profiles: WorkspaceProfile[]
  readonly queries: WorkspaceQueryEntry[]
  readonly snippets: SnippetSchema[]
  readonly snippetsRev: string // empty without a readable file
  readonly notebooks: WorkspaceNotebookEntry[]
  readonly problems: string[]
}

/** What was read of a workspace's larger files. Their texts are left on the disk until somebody opens them. */
export class KnownEntries {
  readonly queries = new KnownFiles((path, text): WorkspaceQueryEntry => {
    // The entry drops the SQL and the variables, but its revision is taken from the whole text, so
    // it still covers them.
    const { variables: _, sql: __, ...about } = parseQueryFile(path, text)
    return { ...about, rev: revisionOf(text) }
  })
  readonly notebooks = new KnownFiles((file, text): WorkspaceNotebookEntry | undefined => {
    const notebook = parseNotebookFile(text)
    // KnownFiles keeps this undefined like any other result, so a settled broken notebook is not
    // parsed again until it changes. readNotebooks leaves it out.
    if (!notebook) return undefined
    const { cells, ...about } = notebook
    return { file, ...about, cellCount: cells.length, rev: revisionOf(text) }
  })
}

/** Throws only when the folder itself cannot be read; without one the workspace is empty. */
export function readWorkspace(root: string, known = new KnownEntries()): WorkspaceContent {
  // Not caught here, so a workspace folder that links out of the root fails the whole read.
  const folder = confinePath(root, WORKSPACE_FOLDER)
  // Called only for its error. The readers below turn a failed listing into a problem, so an
  // unreadable folder has to throw here; a missing one passes as empty.
  entriesOf(folder)
  // Each reader appends to this one array, which is also the one returned, so what readNotebooks
  // adds within the return statement is included.
  const problems: string[] = []
  const profiles = readProfiles(folder, problems)
  const queries = readQueries(folder, known.queries, problems)
  const snippetsText = readShared(folder, 'snippets.json', problems)
  const parsed = snippetsText === undefined ? undefined : parseSnippetsFile(snippetsText)
  problems.push(...(parsed?.problems ?? []))
  return {
    profiles,
    queries,
    snippets: parsed?.snippets ?? [],
    snippetsRev: snippetsText === undefined ? '' : revisionOf(snippetsText),
    notebooks: readNotebooks(folder, known.notebooks, problems),
    problems,
  }
}

/**
 * Takes the workspace folder itself, not the root. Without a second argument the problems are
 * dropped.
 */
export function readProfiles(folder: string, problems: string[] = []): WorkspaceProfile[] {
  const text = readShared(folder, 'connections.json', problems)
  if (text === undefined) return []
  const parsed = parseConnectionsFile(text)
  problems.push(...parsed.problems)
  return parsed.profiles
}

/**
 * Callers compare the result with undefined, as an empty text is still a text that was read.
 */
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
function readQueries(
  folder: string,
  known: KnownEntries['queries'],
  problems: string[],
): WorkspaceQueryEntry[] {
  const queries: WorkspaceQueryEntry[] = []
  // Once per pass and before the first read: a second call in between would forget what the pass
  // has met so far.
  known.lookAgain()
  // The path is empty or ends in a slash, so "reports/" and "a.sql" give "reports/a.sql". False
  // ends the whole walk, as each level hands it up.
  const visit = (folderPath: string): boolean => {
    for (const entry of listed(folder, `queries/${folderPath}`, problems)) {
      if (queries.length === MOST_FILES) {
        problems.push(`More than ${MOST_FILES} query files; the rest are ignored`)
        return false
      }
      const path = `${folderPath}${entry.name}`
      // The entries describe a link itself and not its target, so a link is neither a directory
      // nor a file here and falls through both branches.
      if (entry.isDirectory()) {
        if (!visit(`${path}/`)) return false
      } else if (entry.isFile() && /\.sql$/i.test(entry.name)) {
        const file = known.read(path, join(folder, 'queries', path))
        if (file.state === 'unreadable') problems.push(`${path} ${file.reason}`)
        if (file.state === 'read') queries.push(file.content)
      }
    }
    return true
  }
  visit('')
  return queries.sort((a, b) => order.compare(a.path, b.path))
}

function readNotebooks(
  folder: string,
  known: KnownEntries['notebooks'],
  problems: string[],
): WorkspaceNotebookEntry[] {
  known.lookAgain()
  // Sorting comes before the cut, so the names that are kept do not depend on the order in which
  // the system lists them.
  return listed(folder, 'notebooks', problems)
    .filter((entry) => entry.isFile() && entry.name.endsWith(NOTEBOOK_SUFFIX))
    .map(({ name }) => name)
    .sort()
    .slice(0, MOST_FILES)
    .flatMap((name) => {
      const file = known.read(name, join(folder, 'notebooks', name))
      return file.state === 'read' && file.content ? [file.content] : []
    })
}

/**
 * A folder that fails costs only its own entries. It is confined again at each level, as it may be
 * a link itself.
 */
function listed(folder: string, path: string, problems: string[]): Dirent[] {
  try {
    return entriesOf(confinePath(folder, path))
  } catch (error) {
    problems.push(`${path.replace(/\/$/, '')}: ${errorText(error)}`)
    return []
  }
}

function entriesOf(folder: string): Dirent[] {
  stillWorking()
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    // A folder that does not exist counts as empty. Any other error goes up: listed makes a
    // problem of it, readWorkspace lets it through.
    if ((error as { code?: unknown }).code === 'ENOENT') return []
    throw error
  }
}
