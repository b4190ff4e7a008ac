// The indexes of the connected cluster, and the way into everything that can be done with them.

import { Plus, RefreshCw, Search } from 'lucide-react'
import { startTransition, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import type { OsOverview } from '../../shared/opensearch/records'
import { counted, plural } from '../../shared/plural'
import { toggled } from '../base/toggled'
import { useOsWriteAccess } from '../store/opensearch/os-write-access'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { enterTree } from '../ui/enter-tree'
import { IconButton } from '../ui/icon-button'
import { Loading } from '../ui/loading'
import { SidebarEmpty } from '../ui/sidebar-empty'
import { SidebarSearch, SidebarSearchRow } from '../ui/sidebar-search'
import { Tree, type TreeHandle } from '../ui/tree'
import { capitalise, healthTone } from './display-texts'
import { IndexGroupRow } from './index-group-row'
import { IndexOptionsMenu } from './index-options-menu'
import { IndexRow } from './index-row'
import {
  indexRows,
  isSystemIndex,
  searchPattern,
  visibleIndices,
  type IndexListRow,
} from './index-rows'
import { OsBadge } from './os-badge'

/**
 * Only the presence of an overview decides what is shown below the header. As long as the store
 * holds one, the list stays on the screen, even while a refresh runs or after it has failed.
 */
export function OsSidebar() {
  const overview = useSession((session) => session.osOverview)
  return (
    <>
      <ClusterHeader overview={overview} />
      {overview ? <IndexBrowser overview={overview} /> : <NoOverview />}
    </>
  )
}

/**
 * A new index needs write access, whereas refreshing depends only on whether a reading is under
 * way, so a login that may only read can still refresh.
 */
function ClusterHeader({ overview }: { overview: OsOverview | null }) {
  const isLoading = useSession((session) => session.osLoading)
  const { canWrite, reason } = useOsWriteAccess()
  const { openOsNewIndex, refreshOsOverview } = useSession.getState()
  return (
    <header className="shrink-0 pr-2 pl-3.5">
      <div className="flex h-9 items-center gap-1">
        <h2 className="truncate font-semibold">
          {overview ? capitalise(overview.distribution) : 'OpenSearch'}
        </h2>
        <span className="mr-auto truncate font-mono text-11 text-fg-2">
          {overview?.version ?? '—'}
        </span>
        <IconButton
          variant="plain"
          label="New index"
          title={reason ?? 'New index'}
          disabled={!canWrite}
          onClick={openOsNewIndex}
        >
          <Plus />
        </IconButton>
        <IconButton
          variant="plain"
          label="Refresh"
          disabled={isLoading}
          onClick={() => void refreshOsOverview()}
        >
          <RefreshCw className={cn(isLoading && 'animate-spin')} />
        </IconButton>
      </div>
      {overview && <ClusterSize overview={overview} />}
    </header>
  )
}

/** Shows the health, and the sizes that the login may know. */
function ClusterSize({ overview: { health, nodes, indices, refusals } }: { overview: OsOverview }) {
  // An empty list together with a refusal means that the number is unknown, not that it is zero,
  // so no count is shown then. A list with entries is counted even if some may be lacking.
  const isListed = refusals.indices === undefined || indices.length > 0
  // What the login may not know becomes false and is filtered out before the join, so no separator
  // is left over when one of the two is missing.
  const sizes = [
    refusals.health === undefined && counted(nodes, 'node'),
    isListed && counted(indices.length, 'index', 'indices'),
  ]
  return (
    <p title={refusals.health} className="flex items-center gap-1.5 pb-1 text-12 text-fg-2">
      <OsBadge tone={healthTone(health)}>{health}</OsBadge>
      {sizes.filter((size) => size !== false).join(' · ')}
    </p>
  )
}

function NoOverview() {
  const error = useSession((session) => session.osOverviewError)
  const isLoading = useSession((session) => session.osLoading)
  // Loading goes before the error, so that a retry shows progress even if the last error is still
  // in the store. Having neither an error nor an overview also counts as loading.
  if (error === null || isLoading) return <Loading className="min-h-0">Loading cluster…</Loading>
  return (
    <div className="flex flex-col items-center gap-2 px-4 py-6 text-center">
      <p className="font-medium">Could not read the cluster</p>
      <p className="text-12 wrap-anywhere text-fg-2 select-text">{error}</p>
      <Button
        type="button"
        size="sm"
        onClick={() => void useSession.getState().refreshOsOverview()}
      >
        Retry
      </Button>
    </div>
  )
}

/**
 * Keeps the filter and the display options, and derives the list in two steps: visibleIndices
 * picks the indexes, then indexRows arranges them as rows. The tree below shows the rows, and the
 * options menu gets the number found. All of this state is lost if the overview goes away, as the
 * component is then unmounted.
 */
function IndexBrowser({ overview: { indices, refusals } }: { overview: OsOverview }) {
  const [filter, setFilter] = useState('')
  const [showSystem, setShowSystem] = useState(false)
  const [grouped, setGrouped] = useState(true)
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set())
  const tree = useRef<TreeHandle>(null)
  const [settled, setSettled] = useState('') // what is typed shows at once, the list a moment later
  const visible = useMemo(
    () => visibleIndices(indices, { filter: settled, showSystem }),
    [indices, settled, showSystem],
  )
  // Separate from the step above, so that opening a group arranges the rows anew without filtering
  // all indexes again.
  const rows = useMemo(
    () => indexRows(visible, { filter: settled, showSystem, grouped, opened }),
    [visible, settled, showSystem, grouped, opened],
  )
  const systemCount = useMemo(() => indices.filter(isSystemIndex).length, [indices])
  // Counts all system indexes that are left out, whether or not they would match the filter; zero
  // once they are shown.
  const hidden = showSystem ? 0 : systemCount
  // Without a refusal the list counts as complete, and a name that is not in it is not offered for
  // a search. With one, " logs " gives the typed name "logs", and blanks alone give none.
  const isWhole = refusals.indices === undefined
  const typedName = isWhole ? undefined : filter.trim() || undefined // may be there all the same
  const { openOsSearch } = useSession.getState()

  // Updates the input at once and the list as a transition, which React may interrupt for the next
  // key press, so that typing stays quick with a long list.
  function search(text: string) {
    setFilter(text)
    startTransition(() => setSettled(text))
  }

  /** Applies what was typed before the focus enters the list, since the key may come before the list has changed. */
  function enterList(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown' && event.key !== 'Enter') return
    // Renders the list for the present filter before going on. IndexTree is keyed by the settled
    // text and mounted anew when that changes, so tree.current has to be read after this line to
    // be the new tree.
    flushSync(() => setSettled(filter))
    // Counted again, because visible still belongs to the render before the flush, in which the
    // older filter may have applied.
    const found = visibleIndices(indices, { filter, showSystem }).length
    // Enter with nothing found opens a search in the typed name, if the list may be incomplete. In
    // the other cases, and with the arrow key always, the key press goes on to the tree.
    if (event.key === 'Enter' && found === 0 && typedName !== undefined) openOsSearch(typedName)
    else enterTree(event, tree.current, found)
  }

  return (
    <>
      <SidebarSearchRow>
        <SidebarSearch
          value={filter}
          onChange={search}
          placeholder="Search for index…"
          ariaLabel="Filter indices"
          onKeyDown={enterList}
        />
        <IndexOptionsMenu
          pattern={searchPattern(settled, visible.length)}
          found={visible.length}
          systemCount={systemCount}
          showSystem={showSystem}
          grouped={grouped}
          onShowSystem={setShowSystem}
          onGrouped={setGrouped}
        />
      </SidebarSearchRow>
      <IndexTree
        key={settled} // the next list begins at its top
        ref={tree}
        rows={rows}
        onToggle={(key) => setOpened((before) => toggled(before, key))}
      >
        {rows.length === 0 && (
          <NoIndices
            filter={filter}
            hidden={hidden}
            refusal={refusals.indices}
            typedName={typedName}
          />
        )}
      </IndexTree>
    </>
  )
}

interface NoIndicesProps {
  filter: string
  /**
   * The number of system indexes that the list leaves out.
   */
  hidden: number
  refusal: string | undefined // why the list may lack some
  typedName: string | undefined
}

/**
 * Explains an empty list, with the most useful answer first: a search in the typed name, then the
 * refusal, then the plain statement that nothing matches or exists.
 */
function NoIndices({ filter, hidden, refusal, typedName }: NoIndicesProps) {
  if (typedName !== undefined) {
    const search = () => useSession.getState().openOsSearch(typedName)
    return (
      <SidebarEmpty
        title={
          <Button type="button" size="sm" className="max-w-full" onClick={search}>
            <Search /> <span className="truncate">Search in {typedName}</span>
          </Button>
        }
      />
    )
  }
  // A refusal gets here only with a blank filter, since any other text has led to the search
  // button above. If system indexes are hidden, the list did name some, and the message below with
  // their number is shown instead.
  if (refusal !== undefined && hidden === 0) {
    return (
      <SidebarEmpty
        title="This login may not list the indices"
        hint={<span title={refusal}>Type the name of one above to search in it.</span>}
      />
    )
  }
  return (
    <SidebarEmpty
      title={filter ? `No indices match "${filter}"` : 'No indices'}
      {...(hidden > 0 && { hint: `${hidden} system ${plural(hidden, 'index', 'indices')} hidden` })}
    />
  )
}

/**
 * Connects the rows with the tree: a group can be expanded, an index is a leaf that opens its
 * view. The children are what the tree is given for an empty list.
 */
function IndexTree({
  ref,
  rows,
  onToggle,
  children,
}: {
  ref: React.Ref<TreeHandle>
  rows: readonly IndexListRow[]
  onToggle: (key: string) => void
  children: React.ReactNode
}) {
  const activeIndex = useSession((session) => session.activeOsIndex)
  const { canWrite, reason } = useOsWriteAccess()
  const { openOsIndex, openOsSearch, requestOsDeleteIndex } = useSession.getState()

  // Shared by the tree's own activation and by the rows, so that both do the same: a group opens
  // or closes, an index is shown.
  function activate(row: IndexListRow): void {
    if (row.type === 'group') onToggle(row.key)
    else openOsIndex(row.index.index)
  }

  return (
    <Tree
      ref={ref}
      label="Indices"
      rows={rows}
      nameOf={(row) => (row.type === 'group' ? row.name : row.index.index)}
      canExpand={(row) => row.type === 'group'}
      setOpen={onToggle}
      onActivate={activate}
      renderRow={(row, place) => {
        // The way in from a row's own handlers. It focuses the row's place first and only then
        // activates it, so the focus is on the row that was chosen.
        const open = () => {
          place.focus()
          activate(row)
        }
        if (row.type === 'group') {
          return <IndexGroupRow key={row.key} group={row} place={place} onToggle={open} />
        }
        const { index } = row.index
        // A row without a parent stands at the top level, one that belongs to a group is set one
        // level deeper. Write access is read once for the whole tree and handed to each row.
        return (
          <IndexRow
            key={row.key}
            index={row.index}
            depth={row.parentKey === null ? 0 : 1}
            place={place}
            active={index === activeIndex}
            canWrite={canWrite}
            writeRefusal={reason}
            onOpen={open}
            onSearch={() => openOsSearch(index)}
            onDelete={() => requestOsDeleteIndex(index)}
          />
        )
      }}
    >
      {children}
    </Tree>
  )
}
