// The keys of the chosen database as a tree, and the way into everything else that a Redis server has.

import { X } from 'lucide-react'
import {
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type RefObject,
} from 'react'
import { toggled } from '../../base/toggled'
import { useShownError } from '../../store/presentation/use-shown-error'
import { redisScope, redisScopeNote } from '../../store/redis/redis-scope'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { SidebarEmpty } from '../../ui/sidebar-empty'
import { SidebarSearch, SidebarSearchRow } from '../../ui/sidebar-search'
import { Tree, type TreeHandle } from '../../ui/tree'
import { RedisDialogs } from '../dialogs/redis-dialogs'
import { BulkSelection } from './bulk-selection'
import { KeyRow } from './key-row'
import { KeyRowMenu, type KeyRowMenuProps } from './key-row-menu'
import { EMPTY_TREE, growTree, keyRows, type KeyRow as Row } from './key-tree'
import { KeysFooter } from './keys-footer'
import { refreshKeys } from './refresh-keys'
import { ServerHeader } from './server-header'
import { ToolsMenu } from './tools-menu'
import { typeFilterLabel } from './type-filters'

/**
 * Stacks the parts of the sidebar, which share their state through the session store instead of
 * props. The one direct link is `tree`, through which the pattern field hands the focus to the key
 * list. The handle is missing while no keys are listed, since a message then takes the place of
 * the tree.
 */
export function RedisSidebar() {
  const tree = useRef<TreeHandle>(null)
  return (
    <>
      <ServerHeader />
      <SidebarSearchRow>
        <MatchField onLeave={() => tree.current?.enter()} />
        <ToolsMenu />
      </SidebarSearchRow>
      <ScopeNote />
      <TypeFilterLine />
      <BulkSelection />
      <ErrorLine />
      <KeyTree ref={tree} />
      <KeysFooter />
      <RedisDialogs />
    </>
  )
}

/** A pattern is applied with Enter, since it is the server that searches. An empty field applies none. */
function MatchField({ onLeave }: { onLeave: () => void }) {
  const applied = useSession((session) => session.redisMatch)
  // The store's pattern that `text` was last matched to, which tells a change in the store from
  // typing.
  const [shown, setShown] = useState(applied)
  const [text, setText] = useState(applied ?? '')
  // Setting state while drawing makes React draw again before anything is shown. The next pass
  // finds both values equal, which ends the repetition.
  if (applied !== shown) {
    setShown(applied) // from elsewhere, such as the menu of a namespace
    setText(applied ?? '')
  }
  const { setRedisMatch } = useSession.getState()

  // Typing alone does not search, but emptying the field lifts the applied pattern at once,
  // without Enter.
  function change(typed: string) {
    setText(typed)
    if (typed === '' && applied !== null) setRedisMatch(null)
  }

  function act(event: KeyboardEvent) {
    // While an input method is composing, Enter confirms its text and must not start a scan.
    if (event.nativeEvent.isComposing) return
    // Blanks around the pattern are dropped, and a field with nothing but blanks applies null.
    if (event.key === 'Enter') setRedisMatch(text.trim() || null)
    else if (event.key === 'ArrowDown') onLeave()
    else return
    // Reached only for Enter and the down arrow; other keys keep their usual effect in the field.
    event.preventDefault()
  }

  return (
    <SidebarSearch
      value={text}
      onChange={change}
      placeholder="MATCH pattern, e.g. user:*…"
      ariaLabel="Scan keys matching pattern (Enter to scan)"
      onKeyDown={act}
    />
  )
}

function ScopeNote() {
  const note = useSession(redisScopeNote)
  const shown = useShownError()
  if (note === null) return null
  return (
    <p className="shrink-0 px-3.5 pb-1 text-12/4.5 text-warning-text select-text">{shown(note)}</p>
  )
}

function TypeFilterLine() {
  const type = useSession((session) => session.redisTypeFilter)
  if (type === null) return null
  return (
    <div className="flex h-7 shrink-0 items-center pr-2 pl-3.5 text-12 text-fg-2">
      <span className="mr-auto">{typeFilterLabel(type)} only</span>
      <IconButton
        variant="plain"
        label="Clear type filter"
        onClick={() => useSession.getState().setRedisTypeFilter(null)}
      >
        <X />
      </IconButton>
    </div>
  )
}

function ErrorLine() {
  const error = useSession((session) => session.redisError)
  const shown = useShownError()
  if (error === null) return null
  return (
    <div
      role="alert"
      className="mx-2 mb-1 flex shrink-0 items-start gap-2 rounded-sm bg-box-danger py-1 pr-1 pl-2 text-12/5 text-danger-text"
    >
      <span className="max-h-25 min-w-0 flex-1 overflow-y-auto wrap-anywhere select-text">
        {shown(error)}
      </span>
      <Button type="button" variant="ghost" size="xs" onClick={refreshKeys}>
        Retry
      </Button>
    </div>
  )
}

/**
 * Turns the flat list in the store into rows: `growTree` builds the namespaces, `keyRows` flattens
 * those that are open, and `Tree` draws them. Which paths were toggled, and the open menu, are
 * known only here.
 */
function KeyTree({ ref }: { ref: RefObject<TreeHandle | null> }) {
  const listed = useSession((session) => session.redisKeys)
  const activeKey = useSession((session) => session.activeRedisKey)
  const isBulk = useSession((session) => session.redisBulkMode)
  const selected = useSession((session) => session.selectedRedisKeys)
  // Holds paths whose state is the opposite of the default, not the open ones: `a` in here folds a
  // first-level namespace, while `a:b` unfolds a deeper one. It outlasts a new list, as this
  // component stays mounted even when there are no keys.
  const [toggledPaths, setToggledPaths] = useState<ReadonlySet<string>>(new Set())
  const [menu, setMenu] = useState<KeyRowMenuProps['menu']>(null)
  // The fallback has to be one fixed array. A new `[]` on each draw would never equal
  // `grown.keys`, and the next step would set state without end.
  const keys = listed?.keys ?? EMPTY_TREE.keys
  const [grown, setGrown] = useState(EMPTY_TREE)
  // Growing from the tree before means that a further page of keys is merged in instead of
  // everything being built anew. The new tree carries this same `keys` array, so the condition is
  // false on the next pass.
  if (grown.keys !== keys) setGrown(growTree(grown, keys))
  const { firstLevel } = grown
  const rows = useMemo(() => keyRows(firstLevel, toggledPaths), [firstLevel, toggledPaths])
  const { openRedisKey, toggleRedisKeyChecked } = useSession.getState()

  useFirstFocus(ref, listed !== null)

  const toggle = (path: string) => setToggledPaths((before) => toggled(before, path))

  // A row that is both a key and a namespace acts as a key here, so activating it opens or checks
  // the key and does not fold it. Folding such a row goes through `onToggle` or `setOpen`.
  function activate({ node: { meta, path } }: Row) {
    if (!meta) toggle(path)
    else if (isBulk) toggleRedisKeyChecked(meta.key)
    else openRedisKey(meta.key)
  }

  // Must come after the hooks above, which run whether or not there are keys.
  if (keys.length === 0) return <NoKeys />
  return (
    <>
      <Tree
        ref={ref}
        label="Redis keys"
        isMultiselectable={isBulk}
        rows={rows}
        nameOf={({ node }) => node.token}
        canExpand={({ node }) => node.below.length > 0}
        setOpen={toggle}
        onActivate={activate}
        onMenu={({ row, x, y }) => row && setMenu({ row, x, y })}
        renderRow={(row, place) => {
          // Undefined for a pure namespace, which is therefore neither active nor checkable, even
          // in bulk mode.
          const key = row.node.meta?.key
          return (
            <KeyRow
              key={place.slot}
              row={row}
              place={place}
              isActive={key !== undefined && key === activeKey}
              isChecked={isBulk && key !== undefined ? selected.has(key) : undefined}
              isPartial={listed?.cursor !== '0'}
              onOpen={() => {
                place.focus()
                activate(row)
              }}
              onToggle={() => toggle(row.key)}
              onMenu={(event) => {
                // Keeps the browser's own context menu from opening as well.
                event.preventDefault()
                // The row's menu button calls this too, inside an element whose click opens the
                // key; the event must not travel on to it.
                event.stopPropagation()
                place.focus()
                setMenu({ row, x: event.clientX, y: event.clientY })
              }}
            />
          )
        }}
      />
      <KeyRowMenu menu={menu} onClose={() => setMenu(null)} />
    </>
  )
}

/** Moves the focus to the keys, where the user goes on once the server is connected. */
function useFirstFocus(tree: RefObject<TreeHandle | null>, isListed: boolean): void {
  // Stays true once set, so that later scans do not pull the focus away from where the user is
  // working.
  const isDone = useRef(false)
  // A layout effect runs after the tree in the same commit has provided its handle, and before the
  // browser paints.
  useLayoutEffect(() => {
    if (!isListed || isDone.current) return
    isDone.current = true
    const { activeElement } = document
    // The home screen's table of databases may have the focus, where an arrow key would change the database.
    const isIdle = activeElement === document.body || activeElement?.closest('[data-redis-home]')
    // A focus anywhere else, such as in a text field, is left alone.
    if (isIdle) tree.current?.enter()
  }, [tree, isListed])
}

/** Says why there is no tree: the keys are still being read, or none matches the filter. */
function NoKeys() {
  // Undefined means that there is no result yet, '0' that the scan went through the whole
  // database, and any other value that it can go on. An empty list means "no keys match" only in
  // the second case.
  const cursor = useSession((session) => session.redisKeys?.cursor)
  const isLoading = useSession((session) => session.redisLoading)
  const isScanning = useSession((session) => session.redisScanning)
  const match = useSession((session) => session.redisMatch)
  const type = useSession((session) => session.redisTypeFilter)
  const db = useSession((session) => session.redisDb)
  const scope = useSession(redisScope)
  // A match of `user:*` with the type `hash` gives "MATCH user:* · TYPE hash". Without either the
  // text is empty, and the hint says instead that the database is empty.
  const asked = [match && `MATCH ${match}`, type && `TYPE ${type}`].filter(Boolean).join(' · ')
  return (
    <div className="min-h-0 flex-1 overflow-auto">
      {cursor === undefined ? (
        isLoading && <Loading>{match ? 'Searching…' : 'Scanning…'}</Loading>
      ) : cursor === '0' ? (
        <SidebarEmpty title={`No keys match${scope}`} hint={asked || `db${db} is empty${scope}.`} />
      ) : isScanning ? (
        <SidebarEmpty title="Searching…" hint={`MATCH ${match ?? '*'}`} />
      ) : (
        <SidebarEmpty
          title="No matches yet"
          hint="Only part of the keyspace was scanned — keep searching."
        />
      )}
    </div>
  )
}
