// What the sidebar lists of a workspace, as the rows of one tree. A workspace may hold thousands of queries, and
// the tree draws only those in sight.

import type {
  WorkspaceNotebookEntry,
  WorkspaceProfileView,
  WorkspaceQueryEntry,
  WorkspaceSnapshot,
} from '../../../shared/workspace/workspace-files'
import type { TreeRow } from '../../ui/tree-key-action'

type Snippet = WorkspaceSnapshot['snippets'][number]

/**
 * `level` starts at 1 for rows without a parent and sets the indent. Keys begin with the type,
 * except for sections and hints, so that a folder and a query with equal paths stay distinct.
 */
export type WorkspaceRow = TreeRow & { readonly level: number } & (
    | { readonly type: 'section'; readonly label: string; readonly count: number }
    | { readonly type: 'hint' | 'problem'; readonly text: string }
    | { readonly type: 'profile'; readonly profile: WorkspaceProfileView }
    | { readonly type: 'folder'; readonly name: string }
    | { readonly type: 'query'; readonly query: WorkspaceQueryEntry }
    | { readonly type: 'notebook'; readonly notebook: WorkspaceNotebookEntry }
    | { readonly type: 'snippet'; readonly snippet: Snippet }
  )

export interface QueryFolder {
  /**
   * Only the last part of the path: for `reports/monthly` the name is `monthly`. Both are empty
   * for the root, which gets no row itself.
   */
  readonly name: string
  readonly path: string
  readonly folders: QueryFolder[]
  readonly queries: WorkspaceQueryEntry[]
}

/** Folders and queries in the order of their names. */
export function queryTree(queries: readonly WorkspaceQueryEntry[]): QueryFolder {
  const root: QueryFolder = { name: '', path: '', folders: [], queries: [] }
  // The root is entered from the start, which is where the recursion of folderAt ends.
  const byPath = new Map([['', root]])

  // Creates missing parents on the way up. For `reports/monthly` it makes that folder, then
  // `reports`, and hangs the latter on the root. Each folder is attached once, at the moment it is
  // made.
  function folderAt(path: string): QueryFolder {
    const known = byPath.get(path)
    if (known) return known
    const cut = path.lastIndexOf('/')
    const folder = { name: path.slice(cut + 1), path, folders: [], queries: [] }
    byPath.set(path, folder)
    folderAt(path.slice(0, Math.max(0, cut))).folders.push(folder)
    return folder
  }

  for (const query of queries) {
    folderAt(query.path.slice(0, Math.max(0, query.path.lastIndexOf('/')))).queries.push(query)
  }
  // Sorts once everything is in place. The map holds every folder of the tree, so no walk through
  // the levels is needed.
  for (const { folders, queries } of byPath.values()) {
    folders.sort((a, b) => compare(a.name, b.name))
    queries.sort((a, b) => compare(a.name, b.name) || compare(a.path, b.path))
  }
  return root
}

/**
 * Numbers within names compare by value, so `q2` comes before `q10`. `compare` is bound to its
 * collator and works without it.
 */
const { compare } = new Intl.Collator(undefined, { numeric: true })

const MOST_PROBLEMS = 3

/** `collapsed` holds the keys of the rows whose children are hidden. */
export function workspaceRows(
  { problems, profiles, notebooks, snippets, queries }: WorkspaceSnapshot,
  tree: QueryFolder,
  collapsed: ReadonlySet<string>,
): WorkspaceRow[] {
  const rows: WorkspaceRow[] = []

  // The label doubles as the key, so `collapsed` holds plain labels for sections. A closed section
  // still shows its count, but its children are not built at all.
  function addSection(label: string, count: number, addChildren: (key: string) => void): void {
    const expanded = !collapsed.has(label)
    rows.push({ type: 'section', key: label, parentKey: null, level: 1, expanded, label, count })
    if (expanded) addChildren(label)
  }
  const addHint = (parentKey: string, text: string) =>
    rows.push({ type: 'hint', key: `${parentKey} hint`, parentKey, level: 2, text })

  // Adds rows depth first, with a folder's content right below it and subfolders before queries. A
  // closed folder keeps its own row, and nothing beneath it is visited.
  function addFolder({ folders, queries }: QueryFolder, parentKey: string, level: number): void {
    for (const folder of folders) {
      const key = `folder ${folder.path}`
      const expanded = !collapsed.has(key)
      rows.push({ type: 'folder', key, parentKey, level, expanded, name: folder.name })
      if (expanded) addFolder(folder, key, level + 1)
    }
    for (const query of queries) {
      rows.push({ type: 'query', key: `query ${query.path}`, parentKey, level, query })
    }
  }

  for (const [index, text] of problems.slice(0, MOST_PROBLEMS).entries()) {
    // The index serves as key, so two problems with the same text do not clash. Problems stand
    // above the sections, at the top level.
    rows.push({ type: 'problem', key: `problem ${index}`, parentKey: null, level: 1, text })
  }
  addSection('Connections', profiles.length, (parentKey) => {
    if (profiles.length === 0) addHint(parentKey, 'No .ketrel/connections.json yet')
    for (const profile of profiles) {
      rows.push({ type: 'profile', key: `profile ${profile.id}`, parentKey, level: 2, profile })
    }
  })
  addSection('Queries', queries.length, (parentKey) => {
    // The count and the hint come from `queries`, but the rows come from `tree`, so the caller has
    // to build the tree from the same queries.
    if (queries.length === 0) addHint(parentKey, 'Save a query here to share it with the team')
    addFolder(tree, parentKey, 2)
  })
  // Notebooks and snippets get no section when there are none, unlike connections and queries,
  // whose sections stay and show a hint.
  if (notebooks.length > 0) {
    addSection('Notebooks', notebooks.length, (parentKey) => {
      for (const notebook of notebooks) {
        const key = `notebook ${notebook.file}`
        rows.push({ type: 'notebook', key, parentKey, level: 2, notebook })
      }
    })
  }
  if (snippets.length > 0) {
    addSection('Snippets', snippets.length, (parentKey) => {
      for (const [index, snippet] of snippets.entries()) {
        rows.push({ type: 'snippet', key: `snippet ${index}`, parentKey, level: 2, snippet })
      }
    })
  }
  return rows
}

/**
 * The row's text for screen readers, used as the label of all rows but profiles.
 */
export function rowName(row: WorkspaceRow): string {
  switch (row.type) {
    case 'section':
      return row.label
    case 'hint':
    case 'problem':
      return row.text
    case 'folder':
      return row.name
    case 'profile':
      return row.profile.name
    case 'query':
      return row.query.name
    case 'notebook':
      return row.notebook.name
    case 'snippet':
      return row.snippet.name
  }
}
