import { Download, RefreshCw, ShieldCheck } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState, type ClipboardEvent } from 'react'
import type { AuditEntry, AuditVerification } from '../../../shared/audit/audit-log'
import { counted, plural } from '../../../shared/plural'
import { markSecrets } from '../../../shared/redaction/secret-to-fill-in'
import { ipc } from '../../base/ipc'
import { errorText } from '../../../shared/errors/error-text'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { pathLabel } from '../../store/presentation/path-label'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { DataTable } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { Notice } from '../../ui/notice'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Spinner } from '../../ui/spinner'
import { Strip } from '../../ui/strip'
import { ViewFooter } from '../../ui/view-footer'
import { auditColumns } from './audit-columns'
import { auditFilterOf, EMPTY_AUDIT_FILTER, type EditedAuditFilter } from './audit-filter'
import { Facet } from './facet'
import { useSettledText } from './use-settled-text'

const PAGE = 500
const ALL = 'all'

type Check = 'none' | 'running' | AuditVerification

/** Lists the audit log, which nobody can change. */
export function AuditLog() {
  const saved = useSession((session) => session.savedConnections)
  const [edited, setEdited] = useState(EMPTY_AUDIT_FILTER)
  const [typed, setTyped] = useState('')
  const [rows, setRows] = useState<readonly AuditEntry[]>()
  const [selectedId, setSelectedId] = useState<number | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [check, setCheck] = useState<Check>('none')
  const [note, setNote] = useState<string | null>(null)
  const newestLoad = useRef(0)
  const filter = auditFilterOf(edited)
  const change = (patch: Partial<EditedAuditFilter>) => setEdited({ ...edited, ...patch })
  const fail = (cause: unknown) => setError(errorText(cause))

  useSettledText(typed, (text) => {
    if (text !== edited.text) change({ text })
  })

  async function load() {
    const load = ++newestLoad.current
    try {
      const found = await ipc.audit.list({ ...filter, limit: PAGE })
      if (load !== newestLoad.current) return
      setRows(found)
      setError(null)
      if (!found.some(({ id }) => id === selectedId)) setSelectedId(null)
    } catch (cause) {
      if (load === newestLoad.current) fail(cause)
    }
  }
  const loadFiltered = useEffectEvent(load)
  const asked = JSON.stringify(filter)
  useEffect(() => void loadFiltered(), [asked])

  async function verify() {
    setCheck('running')
    try {
      setCheck(await ipc.audit.verify())
    } catch (cause) {
      setCheck('none')
      fail(cause)
    }
  }

  async function exportAs(format: 'csv' | 'json') {
    setNote(null)
    try {
      const result = await ipc.audit.export({ format, filter })
      if (!result.ok) return
      const file = pathLabel(useSession.getState().settings.presentationMode, result.path)
      setNote(`Exported ${counted(result.rows, 'row')} to ${file}`)
    } catch (cause) {
      fail(cause)
    }
  }

  const listed = rows ?? []
  const labelOf = useConnectionLabel()
  const names = new Map(saved.map((connection) => [connection.id, labelOf(connection)]))
  const selectedIndex = listed.findIndex(({ id }) => id === selectedId)
  const selected = listed[selectedIndex]
  return (
    <>
      <Strip className="gap-2 bg-background">
        <SidebarSearch
          value={typed}
          onChange={setTyped}
          placeholder="Search statements, users, errors…"
          ariaLabel="Search the audit log"
          className="max-w-90 flex-1"
        />
        <Facet
          label="Connection filter"
          placeholder="Connection"
          value={edited.connectionId || ALL}
          options={[[ALL, 'All connections'], ...saved.map(({ id, name }) => [id, name] as const)]}
          onChange={(id) => change({ connectionId: id === ALL ? '' : id })}
          className="w-40"
        />
        <Facet
          label="Outcome filter"
          placeholder="Outcome"
          value={edited.outcome}
          options={OUTCOMES}
          onChange={(outcome) => change({ outcome })}
          className="w-30"
        />
        <DayField
          caption="From"
          value={edited.fromDate}
          onChange={(fromDate) => change({ fromDate })}
        />
        <DayField caption="To" value={edited.toDate} onChange={(toDate) => change({ toDate })} />
        <IconButton variant="plain" label="Reload" className="ml-auto" onClick={() => void load()}>
          <RefreshCw />
        </IconButton>
      </Strip>
      {error !== null && (
        <Notice tone="danger" className="m-2">
          {error}
        </Notice>
      )}
      <CheckResult check={check} />
      {rows && listed.length === 0 ? (
        <EmptyState
          title="No audited statements"
          hint="Statements run on connections tagged Prod are recorded here. Turn on “Audit every connection” in Settings to record the rest."
        />
      ) : (
        <DataTable
          ariaLabel="Audit log"
          columns={auditColumns(names, labelOf)}
          rows={listed}
          rowKey={({ id }) => id}
          rowNumbers={false}
          fixedWidths
          empty=""
          className="[&_table]:min-w-[max(100%,1080px)]" // leaves the statement some room
          selectedIndex={selectedIndex < 0 ? null : selectedIndex}
          onSelect={({ id }) => setSelectedId(id)}
        />
      )}
      {selected && <Detail key={selected.id} entry={selected} />}
      <ViewFooter>
        <span className="tabular-nums">{howMany(listed.length)}</span>
        {note !== null && (
          <span role="status" title={note} className="min-w-0 truncate">
            · {note}
          </span>
        )}
        <div className="ml-auto flex shrink-0 items-center gap-1">
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={check === 'running'}
            onClick={() => void verify()}
          >
            {check === 'running' ? <Spinner /> : <ShieldCheck />}
            {check === 'running' ? 'Verifying…' : 'Verify log integrity'}
          </Button>
          {(['csv', 'json'] as const).map((format) => (
            <Button
              key={format}
              type="button"
              variant="ghost"
              size="sm"
              title={`Export every row that matches the filter as ${format.toUpperCase()}`}
              disabled={listed.length === 0}
              onClick={() => void exportAs(format)}
            >
              <Download />
              {format.toUpperCase()}
            </Button>
          ))}
        </div>
      </ViewFooter>
    </>
  )
}

const OUTCOMES = [
  ['all', 'Any outcome'],
  ['ok', 'Succeeded'],
  ['error', 'Errors'],
] as const

function DayField({
  caption,
  value,
  onChange,
}: {
  caption: string
  value: string
  onChange: (day: string) => void
}) {
  return (
    <label className="flex shrink-0 items-center gap-1.5 text-fg-2">
      {caption}
      <Input
        type="date"
        aria-label={`${caption} date`}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        className="w-31 pr-1 tabular-nums"
      />
    </label>
  )
}

function CheckResult({ check }: { check: Check }) {
  if (check === 'none' || check === 'running') return null
  return check.ok ? (
    <Notice className="m-2">
      Log intact: {check.checked.toLocaleString()} rows verified, every hash matches its row and its
      predecessor.
    </Notice>
  ) : (
    <Notice tone="danger" className="m-2">
      <strong>Log integrity check failed.</strong> {check.reason}
    </Notice>
  )
}

function Detail({ entry: { id, statement, error, hash, prevHash } }: { entry: AuditEntry }) {
  const shownError = useShownError()
  return (
    <section
      aria-label="Statement"
      className="flex max-h-1/3 shrink-0 flex-col gap-2 overflow-y-auto border-t border-line bg-surface px-4 py-3 select-text"
    >
      <pre onCopy={copyToRun} className="font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap">
        {statement}
      </pre>
      {error !== null && (
        <p className="text-12 wrap-anywhere text-danger-text">{shownError(error)}</p>
      )}
      <p className="font-mono text-11 text-fg-2">
        #{id} · hash {hash.slice(0, 16)}… · prev {prevHash.slice(0, 16)}…
      </p>
    </section>
  )
}

/**
 * Copied SQL may be run again, and the stars of a hidden password would become the password. They are marked
 * as something to fill in.
 */
function copyToRun(event: ClipboardEvent): void {
  event.preventDefault()
  event.clipboardData.setData('text/plain', markSecrets(String(getSelection())))
}

function howMany(listed: number): string {
  const entries = `${listed.toLocaleString()} ${plural(listed, 'entry', 'entries')}`
  return listed === PAGE ? `${entries} (newest ${PAGE})` : entries
}
