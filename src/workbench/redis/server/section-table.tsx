import { Pencil, X } from 'lucide-react'
import { useCallback, useMemo, useState } from 'react'
import { counted } from '../../../shared/plural'
import { withoutAddresses } from '../../store/presentation/host-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { Button } from '../../ui/button'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { useNow } from '../../ui/use-now'
import type { Reading } from '../../ui/use-reading'
import { ViewFooter } from '../../ui/view-footer'
import { ago } from '../time-texts'
import { useInspectedRow, type InspectedFacts } from '../use-inspected-row'
import { ConfigEditDialog } from './config-edit-dialog'
import { KillClientDialog } from './kill-client-dialog'
import type { ServerRow } from './server-rows'
import { isPassword, SERVER_SECTIONS, type SectionId } from './server-sections'

export interface SectionTableProps {
  tabId: string
  section: SectionId
  reading: Reading<readonly ServerRow[]>
  filter: string
  showsPasswords: boolean
}

const NO_ROWS: readonly ServerRow[] = []
const HIDDEN = '••••••••'

export function SectionTable(props: SectionTableProps) {
  const { tabId, section, reading, filter, showsPasswords } = props
  const { data, error, isLoading, readAt, reload } = reading
  const { noun } = SERVER_SECTIONS[section]
  const { canWrite } = useRedisWriteGate()
  const [selected, setSelected] = useState<ServerRow | null>(null)
  const [changed, setChanged] = useState<ServerRow | null>(null) // the row in the open dialog
  const rows = data ?? NO_ROWS
  const presenting = usePresenting()
  const hidesPasswords = section === 'config' && !showsPasswords
  const shownCells = useCallback(
    (row: ServerRow) =>
      (hidesPasswords ? withoutPassword(row) : row).map((cell) =>
        withoutAddresses(presenting, cell),
      ),
    [hidesPasswords, presenting],
  )
  const shown = useMemo(() => {
    const wanted = filter.trim().toLowerCase()
    return rows.filter((row) => shownCells(row).some((cell) => cell.toLowerCase().includes(wanted)))
  }, [rows, filter, shownCells])
  const columns = useMemo(
    () => columnsOf(section, { shownCells, onChange: canWrite ? setChanged : undefined }),
    [section, shownCells, canWrite],
  )
  const index = selected ? shown.indexOf(selected) : -1
  useInspectedRow(
    tabId,
    useMemo(() => {
      const row = shown[index]
      return row ? factsOf(section, shownCells(row), index) : null
    }, [shown, index, section, shownCells]),
  )

  if (error !== null) {
    const isRefused = /noperm|unknown command|disabled/i.test(error)
    const reason = ' — the server or your ACL user does not allow this command.'
    return (
      <EmptyState
        title="Could not read server data"
        hint={
          <span className="select-text">
            {withoutAddresses(presenting, error) + (isRefused ? reason : '')}
          </span>
        }
        action={
          <Button
            type="button"
            variant="outline"
            disabled={isLoading}
            onClick={() => void reload()}
          >
            Retry
          </Button>
        }
      />
    )
  }
  const all = counted(rows.length, noun)
  return (
    <>
      <DataTable
        ariaLabel={`Server ${section}`}
        columns={columns}
        rows={shown}
        rowKey={(row, position) => (section === 'clients' ? row[0]! : position)}
        selectedIndex={index < 0 ? null : index}
        onSelect={setSelected}
        {...(section === 'config' && canWrite && { onActivate: setChanged })}
        empty={
          isLoading && !data
            ? 'Loading…'
            : filter.trim() === ''
              ? `No ${noun}s`
              : `No ${noun} matches "${filter}"`
        }
      />
      <ViewFooter className="gap-1 tabular-nums">
        <span>
          {shown.length < rows.length ? `${shown.length.toLocaleString('en-US')} of ${all}` : all}
        </span>
        {readAt !== null && <ReadAgo readAt={readAt} />}
      </ViewFooter>
      <KillClientDialog
        clientId={section === 'clients' ? (changed?.[0] ?? null) : null}
        address={changed?.[1] ?? ''}
        onClose={() => setChanged(null)}
        onKilled={reload}
      />
      {section === 'config' && (
        <ConfigEditDialog parameter={changed} onClose={() => setChanged(null)} onChanged={reload} />
      )}
    </>
  )
}

function ReadAgo({ readAt }: { readAt: number }) {
  const now = useNow(5_000)
  return <span>· read {ago(readAt, Math.max(now, readAt))}</span>
}

interface ColumnOptions {
  shownCells: (row: ServerRow) => ServerRow
  onChange: ((row: ServerRow) => void) | undefined // absent while nothing may be written
}

function columnsOf(
  section: SectionId,
  { shownCells, onChange }: ColumnOptions,
): readonly DataTableColumn<ServerRow>[] {
  const columns = SERVER_SECTIONS[section].columns.map(
    (column, index): DataTableColumn<ServerRow> => ({
      ...column,
      key: column.label,
      render: (row) => shownCells(row)[index] || null,
      titleOf: (row) => shownCells(row)[index],
    }),
  )
  if (!onChange || section === 'info') return columns
  const isClients = section === 'clients'
  const actions: DataTableColumn<ServerRow> = {
    key: 'actions',
    label: '',
    width: 36,
    render: (row) => (
      <IconButton
        variant="plain"
        label={`${isClients ? 'Kill client' : 'Edit'} ${row[0]}`}
        title={isClients ? 'CLIENT KILL' : 'CONFIG SET'}
        onClick={(event) => {
          event.stopPropagation()
          onChange(row)
        }}
        className="size-5.5 opacity-0 focus-visible:opacity-100 in-[tr:hover]:opacity-100 in-[tr[aria-selected=true]]:opacity-100 [&_svg]:size-3"
      >
        {isClients ? <X /> : <Pencil />}
      </IconButton>
    ),
  }
  return [...columns, actions]
}

function withoutPassword(row: ServerRow): ServerRow {
  const [name = '', value = ''] = row
  return value !== '' && isPassword(name) ? [name, HIDDEN] : row
}

function factsOf(section: SectionId, row: ServerRow, index: number): InspectedFacts {
  const { columns } = SERVER_SECTIONS[section]
  return {
    rowNumber: index + 1,
    columnIndex: row.length - 1,
    facts: row.map((cell, place) => [columns[place]!.label, section, cell]),
  }
}
