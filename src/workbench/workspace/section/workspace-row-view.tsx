/*
 * Draws one row of the workspace tree in the sidebar. WorkspaceRowView supplies the frame with its
 * tree roles, indent, tooltip and click handling, and contentOf fills it according to the row's
 * type. The rows keep no state: what is open, focused or about to be deleted comes in as props,
 * and clicks go back through callbacks. Keyboard focus stays with the tree around them, so a row
 * only shows the focus ring, and its buttons are out of the tab order.
 */
import {
  BookOpen,
  ChevronDown,
  ChevronRight,
  FileCode,
  Folder,
  FolderOpen,
  KeyRound,
  Lock,
  TextQuote,
  Trash2,
  TriangleAlert,
} from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { counted } from '../../../shared/plural'
import { ConnectionTag } from '../../../shared/settings/settings-shape'
import type { WorkspaceProfileView } from '../../../shared/workspace/workspace-files'
import { ENGINE_ICON } from '../../connections/engine-look'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import { Tag } from '../../ui/tag'
import type { TreePlace } from '../../ui/tree'
import { rowName, type WorkspaceRow } from './workspace-rows'

/**
 * Added for each level below the first, on top of 6 pixels: level 1 starts at 6, level 3 at 6 + 12
 * * 2 = 30.
 */
const INDENT_PX = 12

export interface WorkspaceRowViewProps {
  row: WorkspaceRow
  /**
   * Gives the row's id, focus, position and number of siblings. These are stated outright because
   * the browser cannot count rows that are not drawn.
   */
  place: TreePlace
  isOpen: boolean // the connection that is open now
  isPresenting: boolean // addresses are not shown
  isDeleting: boolean // asks whether to delete the file; Enter confirms, too
  onActivate: () => void
  onMenu: (event: MouseEvent) => void
  onAskDelete: () => void
  onDelete: () => void
}

export function WorkspaceRowView(props: WorkspaceRowViewProps) {
  const { row, place, isOpen, isPresenting, onActivate, onMenu } = props
  return (
    <div
      id={place.id}
      role="treeitem"
      // What stands beside a connection's name, such as "Read-only", is part of what is read out.
      aria-label={row.type === 'profile' ? undefined : rowName(row)}
      aria-level={row.level}
      aria-posinset={place.position}
      aria-setsize={place.count}
      aria-selected={isOpen}
      aria-expanded={row.expanded}
      title={titleOf(row, isPresenting)}
      style={{ paddingLeft: 6 + INDENT_PX * (row.level - 1) }}
      onClick={(event) => isFirstClick(event) && onActivate()}
      onContextMenu={onMenu}
      className={cn(
        sidebarRowClass(isOpen),
        'group/row',
        row.type === 'hint' && 'hover:bg-transparent',
        row.type === 'problem' && 'rounded-none bg-box-warning hover:bg-box-warning',
        place.focused && 'group-focus-visible/tree:shadow-focus',
      )}
    >
      {contentOf(props)}
    </div>
  )
}

/** False for the second click of a double click, which would open a second tab or confirm a question. */
function isFirstClick({ detail }: MouseEvent): boolean {
  // `detail` counts clicks in quick succession: 1 for the first, 2 for the second. A click made by
  // the keyboard has 0 and passes too.
  return detail < 2
}

function contentOf(props: WorkspaceRowViewProps): ReactNode {
  const { row } = props
  switch (row.type) {
    case 'section': {
      const Chevron = row.expanded ? ChevronDown : ChevronRight
      return (
        <>
          <Chevron className="size-3" />
          <span className="min-w-0 flex-1 truncate text-12 font-semibold text-fg-2">
            {row.label}
          </span>
          <span className="text-12 text-fg-3 tabular-nums">{row.count}</span>
        </>
      )
    }
    case 'hint':
      return <span className="line-clamp-2 text-11/3 text-fg-2">{row.text}</span>
    case 'problem':
      return (
        <>
          <TriangleAlert className="size-3 text-warning-text" />
          <span className="line-clamp-2 text-11/3">{row.text}</span>
        </>
      )
    case 'profile':
      return <Profile profile={row.profile} />
    case 'folder':
      return (
        <>
          {row.expanded ? <FolderOpen /> : <Folder />}
          <Name>{row.name}</Name>
        </>
      )
    case 'query':
      // Passes all props on, since a query's row also needs the delete state and its two
      // callbacks.
      return <Query {...props} name={row.query.name} />
    case 'notebook':
      return (
        <>
          <BookOpen />
          <Name>{row.notebook.name}</Name>
        </>
      )
    case 'snippet':
      return (
        <>
          <TextQuote />
          <Name>{row.snippet.name}</Name>
          <span className="max-w-1/2 shrink-0 truncate font-mono text-11 text-fg-3">
            {row.snippet.prefix}
          </span>
        </>
      )
  }
}

function Profile({ profile }: { profile: WorkspaceProfileView }) {
  // An error strikes the name through, but the row stays in place, and titleOf can show the error
  // as its tooltip.
  const { engine, name, error, readOnly, needsPassword } = profile
  const Icon = ENGINE_ICON[engine]
  // safeParse does not throw: a tag that does not fit the schema gives undefined data, and the row
  // is drawn without a tag.
  const tag = ConnectionTag.safeParse(profile.tag).data
  return (
    <>
      <Icon />
      <Name className={cn(error !== undefined && 'text-fg-3 line-through')}>{name}</Name>
      {readOnly && <Lock role="img" aria-label="Read-only" className="size-3" />}
      {needsPassword && <KeyRound role="img" aria-label="Asks for a password" className="size-3" />}
      {tag && <Tag tag={tag} className="h-4 px-1.5 text-10" />}
    </>
  )
}

function Query({
  name,
  isDeleting,
  onAskDelete,
  onDelete,
}: WorkspaceRowViewProps & { name: string }) {
  // Deleting takes two steps. The bin icon calls onAskDelete, and once isDeleting is true a button
  // that confirms stands in its place.
  return (
    <>
      <FileCode />
      <Name>{name}</Name>
      {isDeleting ? (
        <Button
          type="button"
          variant="destructive"
          size="xs"
          tabIndex={-1}
          className="-mr-1.5"
          onClick={(event) => {
            // Without this the click would reach the row as well and activate the query.
            event.stopPropagation()
            // The confirming button appears where the icon was, so the second click of a double
            // click could land on it. Its count of 2 keeps it from deleting.
            if (isFirstClick(event)) onDelete()
          }}
        >
          Delete file?
        </Button>
      ) : (
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          tabIndex={-1}
          aria-label={`Delete ${name}`}
          title="Delete"
          className="-mr-1.5 opacity-0 group-hover/row:opacity-100"
          onClick={(event) => {
            // Keeps the request to delete from also activating the row.
            event.stopPropagation()
            onAskDelete()
          }}
        >
          <Trash2 />
        </Button>
      )}
    </>
  )
}

function Name({ className, children }: { className?: string; children: ReactNode }) {
  // A flex item does not shrink below its content by default. `min-w-0` lifts that, so a long name
  // is cut short instead of pushing the icons and buttons out.
  return <span className={cn('min-w-0 flex-1 truncate', className)}>{children}</span>
}

function titleOf(row: WorkspaceRow, isPresenting: boolean): string | undefined {
  switch (row.type) {
    case 'profile': {
      const { name, error, summary } = row.profile
      // While presenting only the name is given, because an error or summary may hold an address.
      // Otherwise `||` skips empty strings too, so an empty error falls through to the summary and
      // then to the name.
      return isPresenting ? name : error || summary || name
    }
    case 'query':
      // A query without a description, or with an empty one, shows its path, which tells apart
      // queries of the same name.
      return row.query.description || row.query.path
    case 'notebook':
      return counted(row.notebook.cellCount, 'cell')
    case 'snippet':
      return `${row.snippet.description || row.snippet.name}\nType ${row.snippet.prefix} in the editor, or click to insert it`
    case 'hint':
    case 'problem':
      return row.text
    case 'section':
    case 'folder':
      // Leaves the title attribute off, so these rows have no tooltip.
      return undefined
  }
}
