// One index: its figures, its fields, and everything that can be done with it as a whole.

import { RefreshCw, Search, Trash2 } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { isRecord } from '../../../shared/is-record'
import type { OsIndex } from '../../../shared/opensearch/records'
import { plural } from '../../../shared/plural'
import { ipc } from '../../base/ipc'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { takeIdleFocus } from '../../ui/focus-work'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { Segmented } from '../../ui/segmented'
import { StatTile } from '../../ui/stat-tile'
import { Strip } from '../../ui/strip'
import { ViewFooter } from '../../ui/view-footer'
import { ViewToolbar } from '../../ui/view-toolbar'
import { askCluster } from '../ask-cluster'
import { formatBytes } from '../../base/format-bytes'
import { healthTone } from '../display-texts'
import { errMessage } from '../err-message'
import { ErrorLine } from '../error-line'
import { OsBadge } from '../os-badge'
import { useReading } from '../../ui/use-reading'
import { ViewAction } from '../view-action'
import { IndexAliasesSection } from './index-aliases-section'
import { flattenMapping, type FieldRow } from './flatten-mapping'
import type { IndexOperation } from './index-operations'
import { MappingSection } from './mapping-section'
import { OperationsMenu } from './operations-menu'
import { SettingsSection } from './settings-section'
import { StatsSection } from './stats-section'

/**
 * Ten minutes (600 × 1000 ms), given to the operations of the menu only. The reindex request goes
 * without it, since it asks the cluster to answer at once.
 */
const OPERATION_TIMEOUT_MS = 600_000
/**
 * One shared empty list, used while no mapping has been read.
 */
const NO_FIELDS: readonly FieldRow[] = []

/**
 * The type of a section and the options of the switch both derive from this tuple. A name added
 * here also needs its own branch in the markup of OsIndexView, or choosing it shows nothing.
 */
const SECTIONS = ['Mapping', 'Settings', 'Aliases', 'Stats'] as const
type Section = (typeof SECTIONS)[number]
const SECTION_OPTIONS = SECTIONS.map((name) => ({ value: name, label: name }))

/**
 * Joins two sources that arrive independently: the figures come from the overview in the session
 * store, the fields from a mapping read for this view. Without an overview entry the badges and
 * tiles are left out; without a mapping the tiles show a dash for the fields. The chosen section
 * is mounted alone, so switching away from one discards its local state, such as settings being
 * edited.
 */
export function OsIndexView({ tabId, indexName }: { tabId: string; indexName: string }) {
  // An entry that is name only is treated like an unlisted index, so that no figures are shown for
  // it.
  const index = useSession(({ osOverview }) =>
    osOverview?.indices.find((listed) => listed.index === indexName && !listed.isNameOnly),
  )
  const mapping = useReading(indexName, () => ipc.os.mapping(indexName))
  const { data: root, error, isLoading } = mapping
  // Flattened again only when a new root arrives, not when a notice or another section renders the
  // view anew.
  const fields = useMemo(() => (root ? flattenMapping(root.children) : NO_FIELDS), [root])
  const [section, setSection] = useState<Section>('Mapping')
  // What became of the latest operation. While it is null, the footer shows the number of fields
  // instead.
  const [notice, setNotice] = useState<string | null>(null)
  const view = useRef<HTMLDivElement>(null)
  // Enter in the list of indexes leads here, and the fields are only on their way then.
  useEffect(() => {
    // Effects run after the DOM is updated, so a grid rendered together with the end of loading
    // can already be found here. If there is none, null is passed on.
    if (!isLoading) takeIdleFocus(view.current?.querySelector<HTMLElement>('[role="grid"]') ?? null)
  }, [isLoading])

  // Reads the mapping and the overview anew, side by side and without waiting for either. Clearing
  // the notice first brings the field count back into the footer. The settings and stats sections
  // have readings of their own, which this leaves alone.
  function refresh() {
    setNotice(null)
    void mapping.reload()
    void useSession.getState().refreshOsOverview()
  }

  return (
    <div ref={view} className="@container/view flex min-h-0 min-w-0 flex-1 flex-col">
      <IndexToolbar indexName={indexName} index={index} onNotice={setNotice} />
      <ErrorLine>{error}</ErrorLine>
      {index && <Tiles index={index} fields={root && fields} />}
      <Strip className="scrollbar-none overflow-x-auto">
        <Segmented
          ariaLabel="Index section"
          options={SECTION_OPTIONS}
          value={section}
          onChange={setSection}
        />
      </Strip>
      {section === 'Mapping' &&
        (isLoading && !root ? (
          <Loading>Loading mapping…</Loading>
        ) : (
          <MappingSection
            tabId={tabId}
            indexName={indexName}
            fields={fields}
            empty={root ? 'No fields declared (dynamic mapping)' : 'Mapping unavailable'}
          />
        ))}
      {section === 'Settings' && <SettingsSection indexName={indexName} />}
      {section === 'Aliases' && <IndexAliasesSection indexName={indexName} />}
      {section === 'Stats' && <StatsSection indexName={indexName} />}
      <ViewFooter className="pr-2">
        <span role="status" title={notice ?? undefined} className="mr-auto truncate tabular-nums">
          {notice ?? fieldCount(fields)}
        </span>
        <IconButton variant="plain" label="Refresh" disabled={isLoading} onClick={refresh}>
          <RefreshCw className={cn(isLoading && 'animate-spin')} />
        </IconButton>
      </ViewFooter>
    </div>
  )
}

interface IndexToolbarProps {
  indexName: string
  index: OsIndex | undefined
  onNotice: (notice: string) => void // what has become of an operation
}

/**
 * Search and delete are handed to the session store, while the operations of the menu run in this
 * module and report through onNotice. The name comes from indexName and not from the overview
 * entry, so the toolbar works without one.
 */
function IndexToolbar({ indexName, index, onNotice }: IndexToolbarProps) {
  const { canWrite, reason } = useOsWriteAccess()
  // Read without subscribing: only actions are taken from the store here, no state that the
  // toolbar would have to follow.
  const { openOsSearch, requestOsDeleteIndex } = useSession.getState()
  return (
    <ViewToolbar>
      <h2 title={indexName} className="min-w-0 truncate font-mono font-semibold select-text">
        {indexName}
      </h2>
      {index && (
        <>
          <OsBadge tone={healthTone(index.health)}>{index.health}</OsBadge>
          {index.status !== 'open' && <OsBadge tone="warn">{index.status}</OsBadge>}
          <span className="shrink-0 text-12 text-fg-2 tabular-nums @max-[680px]/view:hidden">
            {index.docsCount.toLocaleString()} docs · {formatBytes(index.storeBytes)}
          </span>
        </>
      )}
      <span className="ml-auto" />
      <ViewAction icon={<Search />} label="Search" onClick={() => openOsSearch(indexName)} />
      <OperationsMenu
        indexName={indexName}
        onRun={(operation) => void runOperation(indexName, operation, onNotice)}
        onReindex={(destination) => void reindex(indexName, destination, onNotice)}
      />
      <ViewAction
        icon={<Trash2 />}
        label="Delete"
        aria-label={`Delete index ${indexName}`}
        title={reason ?? `Delete index ${indexName}`}
        disabled={!canWrite}
        className="text-danger-text"
        onClick={() => requestOsDeleteIndex(indexName)}
      />
    </ViewToolbar>
  )
}

/**
 * Null for fields means that the mapping is not there, which shows as a dash and not as 0. The
 * last tile has room for one hint, and conflicts go before objects: with 2 conflicting fields and
 * 3 objects it says "2 conflicting".
 */
function Tiles({ index, fields }: { index: OsIndex; fields: readonly FieldRow[] | null }) {
  const { docsCount, docsDeleted, storeBytes, primaries, replicas, status, health } = index
  const conflicts = fields?.filter((field) => field.conflicts !== null).length ?? 0
  const objects = objectCount(fields ?? NO_FIELDS)
  return (
    <div className="grid shrink-0 grid-cols-[repeat(auto-fit,minmax(120px,1fr))] gap-2 border-b border-line bg-background px-4 py-3 low:hidden">
      <StatTile label="Documents" value={docsCount.toLocaleString()} />
      <StatTile label="Deleted docs" value={docsDeleted.toLocaleString()} />
      <StatTile label="Store size" value={formatBytes(storeBytes)} />
      <StatTile label="Shards" value={`${primaries}p / ${replicas}r`} />
      <StatTile label="Status" value={status} hint={`health ${health}`} />
      <StatTile
        label="Fields"
        value={fields ? fields.length.toLocaleString() : '—'}
        {...(conflicts > 0
          ? { hint: `${conflicts} conflicting` }
          : objects > 0 && { hint: `${objects} object` })}
      />
    </div>
  )
}

/**
 * An object is a row with at least one property below it. It is counted among the fields as well,
 * so the two numbers are not to be added up.
 */
function objectCount(fields: readonly FieldRow[]): number {
  return fields.filter(({ properties }) => properties > 0).length
}

/**
 * Twelve rows of which two are objects give "12 fields · 2 objects"; without objects the second
 * part is dropped.
 */
function fieldCount(fields: readonly FieldRow[]): string {
  const objects = objectCount(fields)
  const count = `${fields.length.toLocaleString()} ${plural(fields.length, 'field')}`
  return objects > 0 ? `${count} · ${objects} ${plural(objects, 'object')}` : count
}

/**
 * Confirms, sends and reports one operation of the menu. The notice goes from the label with an
 * ellipsis to done, to a number of failed shards, or to the error. A failed request ends as a
 * notice and is not thrown on, which lets the caller drop the promise.
 */
async function runOperation(
  index: string,
  { label: menuLabel, method, path, body, destructive = false, description }: IndexOperation,
  onNotice: IndexToolbarProps['onNotice'],
): Promise<void> {
  // Takes off one trailing ellipsis: "Shrink…" would give the title "Shrink logs?" and the notice
  // "Shrink: done", and the notice for the running operation would not end in two of them.
  const label = menuLabel.replace(/…$/, '')
  // Only a destructive operation asks for the name of the index to be typed; for the others
  // typeToConfirm is left out altogether.
  const confirmed = await confirmOsWrite({
    title: `${label} ${index}?`,
    description,
    confirmLabel: label,
    destructive,
    ...(destructive && { typeToConfirm: index }),
  })
  if (!confirmed) return
  onNotice(`${label}…`)
  try {
    // The name is encoded to stay a single segment of the path, whereas the operation's own path
    // is appended as it stands and may hold several segments or a query.
    const answer = await askCluster({
      method,
      path: `/${encodeURIComponent(index)}/${path}`,
      body,
      timeoutMs: OPERATION_TIMEOUT_MS,
    })
    // A request can succeed as a whole and still report shards on which it failed, so the body is
    // looked at before the notice says done.
    const failed = failedShards(answer.body)
    onNotice(
      failed > 0 ? `${label} failed on ${failed} ${plural(failed, 'shard')}` : `${label}: done`,
    )
    // Also reached after a failure on some shards, since the others may have changed the figures.
    // It is not awaited, as the notice is already final.
    void useSession.getState().refreshOsOverview()
  } catch (failure) {
    onNotice(`${label} failed: ${errMessage(failure)}`)
  }
}

/** Copies an index into another. The cluster does so in the background and answers at once. */
async function reindex(
  index: string,
  destination: string,
  onNotice: IndexToolbarProps['onNotice'],
): Promise<void> {
  // The name to type is that of the destination, not of the source, because the destination is the
  // index that gets written to.
  const confirmed = await confirmOsWrite({
    title: `Reindex into ${destination}?`,
    description: `Every document in ${index} will be copied into ${destination}.`,
    confirmLabel: 'Reindex',
    destructive: true,
    typeToConfirm: destination,
  })
  if (!confirmed) return
  onNotice('Reindexing…')
  try {
    // Both names travel in the JSON body, where stringify does the escaping, so neither is
    // URL-encoded as it would be in a path.
    const body = JSON.stringify({ source: { index }, dest: { index: destination } })
    // With wait_for_completion=false the answer holds the id of a task and not the outcome. The
    // notice can therefore only say that copying has started, and the overview is not refreshed
    // here.
    const path = '/_reindex?wait_for_completion=false'
    const answer = await askCluster({ method: 'POST', path, body })
    // An answer without a task, or with one that is no string, still counts as started and shows
    // "?" in place of the id.
    const task = isRecord(answer.body) ? answer.body.task : undefined
    onNotice(
      `Reindex started — task ${typeof task === 'string' ? task : '?'} (see Tasks on the overview)`,
    )
  } catch (failure) {
    onNotice(`Reindex failed: ${errMessage(failure)}`)
  }
}

/**
 * Reads the failed count from _shards: { _shards: { total: 4, failed: 1 } } gives 1. A body that
 * is no record, or that has no such member, gives 0 and so counts as a success.
 */
function failedShards(body: unknown): number {
  const shards = isRecord(body) && isRecord(body._shards) ? body._shards : {}
  return Number(shards.failed ?? 0)
}
