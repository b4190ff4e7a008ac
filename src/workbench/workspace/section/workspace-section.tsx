// The team workspace at the foot of the sidebar, under whatever that shows for the open connection.

import { ChevronDown, ChevronRight, FolderInput, Users, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { WorkspaceSnapshot } from '../../../shared/workspace/workspace-files'
import { workspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'
import { toggled } from '../../base/toggled'
import { insertSnippet } from '../../editor/snippets/insert-snippet'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { connectProfile } from '../../store/workspace/connect-profile'
import { ask, closeWorkspace, useWorkspace } from '../../store/workspace/use-workspace'
import { openWorkspaceNotebook } from '../../store/workspace/workspace-notebooks'
import { deleteWorkspaceQuery, openWorkspaceQuery } from '../../store/workspace/workspace-queries'
import { ContextMenu } from '../../ui/context-menu'
import { IconButton } from '../../ui/icon-button'
import { MenuItem } from '../../ui/menu-item'
import { Tree } from '../../ui/tree'
import { WorkspaceRowView } from './workspace-row-view'
import { queryTree, rowName, workspaceRows, type WorkspaceRow } from './workspace-rows'

/**
 * Shows nothing while no workspace is open. Both hooks stand before the early return, because
 * React needs the same hooks in the same order on every render. The fold is kept here and not in
 * Content: folding unmounts Content, which forgets its folded rows and a pending question about
 * deleting.
 */
export function WorkspaceSection() {
  const snapshot = useWorkspace((workspace) => workspace.snapshot)
  const [isOpen, setIsOpen] = useState(true)
  if (!snapshot) return null
  return (
    <section
      aria-label="Workspace"
      className="flex max-h-[48%] shrink-0 flex-col border-t border-line"
    >
      <Header snapshot={snapshot} isOpen={isOpen} onToggle={() => setIsOpen(!isOpen)} />
      {isOpen && <Content snapshot={snapshot} />}
    </section>
  )
}

function Header({
  snapshot: { name, root },
  isOpen,
  onToggle,
}: {
  snapshot: WorkspaceSnapshot
  isOpen: boolean
  onToggle: () => void
}) {
  const presenting = usePresenting()
  // Gives null for a tab of another kind and for SQL that is only blanks, which disables the save
  // button below. The click handler tests for null once more, so that `tabId` is surely an id.
  const savableId = useActiveTabSelect((tab) =>
    tab?.kind === 'sql' && tab.sql.trim() !== '' ? tab.id : null,
  )
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <div className="flex h-9 shrink-0 items-center gap-0.5 px-2">
      <button
        type="button"
        aria-expanded={isOpen}
        title={presenting ? name : root}
        onClick={onToggle}
        className="flex h-6 min-w-0 flex-1 items-center gap-1.5 rounded-sm pl-1.5 text-left outline-none hover:bg-hover focus-visible:shadow-focus [&>svg]:text-fg-3"
      >
        <Chevron className="size-3" />
        <Users />
        <span className="font-semibold">Workspace</span>
        <span className="min-w-0 flex-1 truncate text-fg-2">{name}</span>
      </button>
      <IconButton
        variant="plain"
        label="Save current query to workspace"
        disabled={savableId === null}
        // An Enter that saved and is still held would open the dialog again, and save again.
        onKeyDown={(event) => event.repeat && event.key === 'Enter' && event.preventDefault()}
        onClick={() => savableId !== null && ask({ kind: 'saveQuery', tabId: savableId })}
      >
        <FolderInput />
      </IconButton>
      <IconButton variant="plain" label="Close workspace" onClick={() => void closeWorkspace()}>
        <X />
      </IconButton>
    </div>
  )
}

function Content({ snapshot }: { snapshot: WorkspaceSnapshot }) {
  const { id, queries } = snapshot
  // Holds the keys of folded rows, so the empty set at the start means that everything is open,
  // and a folder that turns up later is open too.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set())
  // One path and not a set: asking about a second query withdraws the question about the first.
  const [deleting, setDeleting] = useState<string | null>(null) // the path of a query
  const [menu, setMenu] = useState<{ x: number; y: number; path: string } | null>(null)
  const openId = useSession((session) => session.activeConfig?.id)
  const presenting = usePresenting()
  // The tree depends on the queries alone, so folding a row recomputes the rows but not the tree.
  const tree = useMemo(() => queryTree(queries), [queries])
  const rows = useMemo(() => workspaceRows(snapshot, tree, collapsed), [snapshot, tree, collapsed])

  // Sections and folders fold or unfold, hints and problems do nothing, and the rest open, connect
  // or insert. It knows nothing of a pending deletion: the Tree's `onActivate` has to test
  // `isAsked` first, or Enter on such a row would open the query.
  function activate(row: WorkspaceRow): void {
    switch (row.type) {
      case 'section':
      case 'folder':
        return setCollapsed(toggled(collapsed, row.key))
      case 'profile':
        return void connectProfile(row.profile.id)
      case 'query':
        return void openWorkspaceQuery(row.query.path)
      case 'notebook':
        return void openWorkspaceNotebook(row.notebook.file)
      case 'snippet':
        return insertSnippet(row.snippet.body)
      case 'hint':
      case 'problem':
        return
    }
  }

  // Compares paths and not row objects, since the rows are built anew with each snapshot. With
  // `deleting` at null no query matches.
  const isAsked = (row: WorkspaceRow) => row.type === 'query' && row.query.path === deleting

  // Withdraws the question before the deletion starts, so the row stops asking even if the
  // deletion fails.
  function remove(row: WorkspaceRow): void {
    setDeleting(null)
    if (row.type === 'query') void deleteWorkspaceQuery(row.query.path)
  }

  return (
    <div
      className="flex min-h-0 flex-col"
      onKeyDown={({ key }) => key === 'Escape' && setDeleting(null)}
    >
      <Tree
        label="Workspace"
        rows={rows}
        nameOf={rowName}
        canExpand={(row) => row.expanded !== undefined}
        setOpen={(key, isOpen) => {
          // The tree names the state it wants, while `toggled` only flips. A folded key with
          // `isOpen` true is flipped; a folded key with `isOpen` false already is as wanted and
          // stays.
          if (collapsed.has(key) === isOpen) setCollapsed(toggled(collapsed, key))
        }}
        onActivate={(row) => (isAsked(row) ? remove(row) : activate(row))}
        onMenu={({ row, x, y }) => {
          // Both menu items act on a query's path, so other rows, or no row at all, open no menu.
          if (row?.type === 'query') setMenu({ x, y, path: row.query.path })
        }}
        className="flex-auto"
        renderRow={(row, place) => (
          <WorkspaceRowView
            key={row.key}
            row={row}
            place={place}
            isOpen={row.type === 'profile' && workspaceConnectionId(id, row.profile.id) === openId}
            isPresenting={presenting}
            isDeleting={isAsked(row)}
            onActivate={() => {
              // The focus moves first, so that an action that places it elsewhere has the last
              // word.
              place.focus()
              activate(row)
            }}
            onMenu={(event) => {
              // Runs before the row's type is tested, so that the platform's own menu stays away
              // from rows without a menu too.
              event.preventDefault()
              event.stopPropagation()
              place.focus()
              if (row.type !== 'query') return
              setMenu({ x: event.clientX, y: event.clientY, path: row.query.path })
            }}
            onAskDelete={() => row.type === 'query' && setDeleting(row.query.path)}
            onDelete={() => remove(row)}
          />
        )}
      />
      <ContextMenu at={menu} onClose={() => setMenu(null)} label="Actions">
        <MenuItem
          label="Open"
          onClick={() => {
            // `menu` is still the value of this render after `setMenu(null)`, so its path can be
            // read below.
            setMenu(null)
            if (menu) void openWorkspaceQuery(menu.path)
          }}
        />
        <MenuItem
          label="Delete file…"
          tone="danger"
          onClick={() => {
            setMenu(null)
            // Deletes nothing yet: the row now asks, and only a confirmation there reaches
            // `remove`.
            if (menu) setDeleting(menu.path)
          }}
        />
      </ContextMenu>
    </div>
  )
}
