// The screen of a diagram tab: the tables of a schema, or some of them, and what refers to what.

import { useEffect, useMemo, useState, type FocusEvent } from 'react'
import { counted } from '../../../shared/plural'
import { errorText } from '../../../shared/errors/error-text'
import { remember, remembered } from '../../base/page-storage'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { EmptyState } from '../../ui/empty-state'
import { ViewFooter } from '../../ui/view-footer'
import { boundsOf, nodeRect, type ColumnMode, type Positions } from './card-geometry'
import { formatPositions, mergePositions, parseSavedPositions } from './card-positions'
import { Card } from './diagram-card'
import { DiagramEdges } from './diagram-edges'
import { DiagramToolbar } from './diagram-toolbar'
import {
  buildErGraph,
  matchNodes,
  neighbourhood,
  nodeId,
  type ErGraph,
  type ErNode,
  type ErScope,
} from './er-graph'
import { exportDiagram } from './export-diagram'
import { layoutGraph } from './layout-graph'
import { useDiagramPointer } from './use-diagram-pointer'
import { useDiagramView } from './use-diagram-view'
import { viewportWorld, visibleNodeIds } from './view-transform'

/**
 * Derives what is on screen from the session's schema and a few pieces of local state. Schema and
 * scope give a graph, graph and column mode give an automatic layout, and the places in `moved`
 * are merged with it. The resulting positions feed the bounds, the pointer handling, the drawing
 * and the export alike, so these agree on where a card stands. An effect asks the session store
 * for the columns, and the graph is built again when the schema there changes. Moved places and
 * the column mode are kept in page storage and read back when a diagram mounts.
 */
const STORE_PREFIX = 'ketrel.er.positions.'
const MODE_KEY = 'ketrel.er.columnMode'
const FAILURE_SHOWN_MS = 8_000
const LEGIBLE_SCALE = 0.2
const NO_GRAPH: ErGraph = { nodes: [], edges: [] }

export function ErDiagramView() {
  const { id, scope, scopeKey } = useActiveTabSelect((tab) => ({
    id: tab?.kind === 'er-diagram' ? tab.id : undefined,
    scope: tab?.erScope,
    scopeKey: tab?.erScopeKey,
  }))
  const connectionId = useSession((session) => session.activeConfig?.id ?? '_')
  // The graph and the column loading both depend on the identity of this object, so without the
  // memo each render would redo them. A table list wins over the schema, but an empty list counts
  // as none: schema `sales` with no tables listed gives just `sales`.
  const shown = useMemo((): ErScope => {
    if (scope && scope.tables.length > 0) return { tables: scope.tables }
    return { schema: scope?.schema ?? 'public' }
  }, [scope])
  // Stands below the hooks because they have to run in the same order on every render, also when
  // the active tab is no diagram.
  if (id === undefined) return null
  const key = scopeKey ?? shown.schema ?? 'public'
  // The key makes another tab or connection mount a new diagram. Its search, mode and moved cards
  // are initial state, so without a new mount they would carry over from the previous one.
  return (
    <Diagram
      key={`${id} ${connectionId}`}
      scope={shown}
      scopeKey={key}
      connectionId={connectionId}
    />
  )
}

interface DiagramProps {
  scope: ErScope
  scopeKey: string
  connectionId: string
}

function Diagram({ scope, scopeKey, connectionId }: DiagramProps) {
  // Includes the connection, so that schemas of the same name on two connections keep separate
  // arrangements.
  const positionsKey = `${STORE_PREFIX}${connectionId}:${scopeKey}`
  const [mode, setMode] = useState(rememberedMode)
  const [search, setSearch] = useState('')
  // After a drag this holds more than the dragged card: the pointer hook hands back a copy of all
  // positions from the start of the drag, with one of them changed.
  const [moved, setMoved] = useState(() => parseSavedPositions(remembered(positionsKey)))
  const schema = useSession((session) => session.schema)
  const hasColumns = useLoadedColumns(scope)

  const graph = useMemo(() => (schema ? buildErGraph(schema, scope) : NO_GRAPH), [schema, scope])
  const { nodes, edges } = graph
  const automatic = useMemo(() => layoutGraph(graph, mode), [graph, mode])
  const positions = useMemo(() => mergePositions(automatic, moved), [automatic, moved])
  // Takes the places as an argument because a reset has to measure the automatic layout while
  // `positions` still holds the moved cards. Nodes without a place are left out.
  const boundsAt = (places: Positions) =>
    boundsOf(
      nodes.flatMap((node) => {
        const at = places.get(node.id)
        return at ? [nodeRect(node, at, mode)] : []
      }),
    )
  const diagram = useDiagramView(boundsAt(positions), hasColumns)
  const { canvas, size, view, fit, zoom, pan } = diagram
  const { hovered, handlers } = useDiagramPointer(diagram, positions, {
    onOpen(id) {
      const node = nodes.find((one) => one.id === id)
      if (node) openTable(node)
    },
    onMove: setMoved,
    // `onMove` runs throughout a drag and only sets state; storage is written here, once the drag
    // has ended.
    onMoved: (places) => remember(positionsKey, formatPositions(places)),
  })

  const matches = useMemo(() => matchNodes(nodes, search), [nodes, search])
  const isSearching = search.trim() !== ''
  const isLegible = view.scale >= LEGIBLE_SCALE
  // Stays null while nothing is hovered, which the dimming below takes as no restriction.
  const near = useMemo(() => hovered && neighbourhood(edges, hovered), [edges, hovered])
  const world = viewportWorld(view, size.width, size.height)
  // Only these cards are rendered. The edges get the same set, along with the visible part of the
  // diagram.
  const visible = visibleNodeIds(nodes, positions, mode, world)
  const title = scope.tables ? `${scope.tables.length} selected tables` : (scope.schema ?? 'public')

  function changeMode(chosen: ColumnMode) {
    setMode(chosen)
    // One key serves all diagrams, so the next one to mount starts in this mode too.
    remember(MODE_KEY, chosen)
  }

  function resetLayout() {
    setMoved(new Map())
    remember(positionsKey, null)
    // Fits the automatic layout, not `positions`: the new state arrives with the next render, so
    // here `positions` still has the old places.
    fit(boundsAt(automatic))
  }

  async function save(format: 'svg' | 'png') {
    if (!canvas.current) return
    const shown = { graph, positions, mode, scopeKey, canvas: canvas.current }
    try {
      // A failure ends in a toast here, because the toolbar's handler discards the promise and
      // nobody else would see the rejection.
      await exportDiagram(format, shown)
    } catch (error) {
      const toast = { tone: 'warn' as const, title: errorText(error), actions: [] }
      const detail = 'Nothing was saved. Export it as SVG, or show fewer columns.'
      useUpdateToasts.getState().push({ ...toast, detail }, FAILURE_SHOWN_MS)
    }
  }

  /** The keyboard also reaches cards that lie outside the window. */
  function showFocused({ target }: FocusEvent<HTMLElement>) {
    // Focus events bubble up to the canvas from whatever is inside it. Only a card title with
    // visible focus may move the view, so that an ordinary mouse press doesn't make it jump.
    if (!target.matches('[data-card-title]:focus-visible') || !canvas.current) return
    const card = target.getBoundingClientRect()
    const frame = canvas.current.getBoundingClientRect()
    const dx = shiftInto(card.left, card.right, frame.left, frame.right)
    const dy = shiftInto(card.top, card.bottom, frame.top, frame.bottom)
    // Both values are screen pixels, since the view's translation is applied outside its scale.
    // They need no division by the scale, unlike the distance of a dragged card.
    if (dx !== 0 || dy !== 0) pan(view.x + dx, view.y + dy)
  }

  return (
    <div tabIndex={-1} data-work="" className="flex min-h-0 flex-1 flex-col outline-none">
      <DiagramToolbar
        width={size.width}
        search={search}
        matchCount={isSearching ? matches.size : null}
        mode={mode}
        scale={view.scale}
        onSearch={setSearch}
        onMode={changeMode}
        onZoom={zoom}
        onFit={() => fit(boundsAt(positions))}
        onReset={resetLayout}
        onExport={(format) => void save(format)}
      />
      <div
        ref={canvas}
        role="group"
        aria-label={`Diagram of ${title}`}
        className="relative flex min-h-0 flex-1 cursor-grab touch-none overflow-hidden bg-background select-none active:cursor-grabbing"
        onFocus={showFocused}
        onScroll={({ currentTarget }) => currentTarget.scrollTo(0, 0)} // only the view moves
        {...handlers}
      >
        {nodes.length === 0 ? (
          <EmptyState
            title="No tables to show"
            hint="This schema has no tables, or its columns are still loading."
          />
        ) : (
          <div
            className="absolute top-0 left-0 size-0 origin-top-left"
            style={{ transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})` }}
          >
            <DiagramEdges
              graph={graph}
              positions={positions}
              mode={mode}
              visible={visible}
              world={world}
              hovered={hovered}
            />
            {nodes.map((node) => {
              const at = positions.get(node.id)
              if (!at || !visible.has(node.id)) return null
              const isMatch = isSearching && matches.has(node.id)
              // Search and hover dim independently. A card that matches the search is still dimmed
              // when it isn't linked to the hovered one.
              const isDimmed = (isSearching && !isMatch) || (near ? !near.has(node.id) : false)
              const look = { node, at, mode, isDimmed, isMatch, isLegible }
              return <Card key={node.id} {...look} onOpen={openTable} />
            })}
          </div>
        )}
      </div>
      <ViewFooter>
        <span className="truncate font-medium text-fg">{title}</span>
        <span className="tabular-nums">{counted(nodes.length, 'table')}</span>
        <span className="tabular-nums">{edges.length} relationships</span>
        <span className="ml-auto truncate">
          Scroll to zoom, drag to pan. Click a table header to open it.
        </span>
      </ViewFooter>
    </div>
  )
}

/** Loads the columns of the shown tables. Returns whether that has finished. */
function useLoadedColumns(scope: ErScope): boolean {
  const [isLoaded, setLoaded] = useState(false)
  // The effect depends on this boolean and not on the schema itself, so a schema that is replaced
  // later doesn't start the loading again.
  const isSchemaKnown = useSession((session) => session.schema !== null)
  useEffect(() => {
    if (!isSchemaKnown) return
    const { schema, ensureSchemaColumns } = useSession.getState()
    const listed = new Set(scope.tables)
    const ofListed = (schema?.tables ?? [])
      .filter((table) => listed.has(nodeId(table.schema, table.name)))
      .map((table) => table.schema)
    // The set asks once for each schema: `public.a`, `public.b` and `sales.c` lead to two
    // requests, for `public` and `sales`. Listed tables that the schema doesn't have add none.
    const names = scope.tables ? new Set(ofListed) : [scope.schema ?? 'public']
    // The cleanup clears this, so a load that finishes after an unmount or a change of scope no
    // longer sets the state.
    let isWanted = true
    void Promise.all([...names].map(ensureSchemaColumns)).then(() => isWanted && setLoaded(true))
    return () => {
      isWanted = false
    }
  }, [scope, isSchemaKnown])
  return isLoaded
}

function openTable({ schema, name }: ErNode): void {
  void useSession.getState().openTable(schema, name)
}

function rememberedMode(): ColumnMode {
  const mode = remembered(MODE_KEY)
  // Storage may hold nothing or an unknown word; both fall back to `all`.
  return mode === 'keys' || mode === 'none' ? mode : 'all'
}

/** How far a span has to move to lie inside another one. */
function shiftInto(start: number, end: number, from: number, to: number): number {
  // Leaves 16 pixels of space: a start at 90 in a frame from 100 moves by 26, to 116. This side is
  // checked first, so a span that sticks out on both sides shows its beginning.
  if (start < from) return from - start + 16
  return end > to ? to - end - 16 : 0
}
