/*
 * Shows the fields of the inspected row with a search above them, or a hint when there is no row.
 * The tab in front and the inspected row are joined into one details row, which the masking, the
 * field list and the copy menu all work from. The list gets deferred values and is memoized, so a
 * fast move through the grid can skip it. Without a row, a table on an engine with the Postgres
 * extras gets an overview of the table instead.
 */
import { Check, Copy, EllipsisVertical } from 'lucide-react'
import { memo, useDeferredValue, useEffect, useRef, useState, type MouseEvent } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { useActiveTabSansSql } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { SidebarEmpty } from '../../ui/sidebar-empty'
import { SidebarSearch, SidebarSearchRow } from '../../ui/sidebar-search'
import { useDetailsRow, type DetailsRow } from './details-row'
import { emptyHint } from './empty-hint'
import { FieldRow } from './field-row'
import { ReferencedBy } from './referenced-by'
import { rowAsJson } from './row-as-json'
import { TableOverview } from './table-overview'
import { useDetailsMasking, type DetailsMasking } from './use-details-masking'
import { useRowEditing } from './use-row-editing'

/** The row under the cursor, one field below the other. */
export function DetailsPanel() {
  const tab = useActiveTabSansSql()
  // Deferred, so that moving through the grid with a held arrow key does not wait for the fields of every row.
  const inspected = useDeferredValue(useWorkbench((view) => view.inspectedRow))
  // Null when the inspected row belongs to another tab. So while the deferred row lags behind a
  // change of tabs, the old row is not shown under the new tab.
  const row = useDetailsRow(tab, inspected)
  const masking = useDetailsMasking(row)
  // An unchanged tab object lets the memo of Fields hold during the urgent render. Just after a
  // change of tabs this is still the former tab, whose table would not fit the row; the ids are
  // therefore compared below, and the current tab is used until they agree.
  const tabOfRow = useDeferredValue(tab) // deferred as well: the tab changes with every step
  // Held here and not in Fields, so that the search stays when the row or the tab changes.
  const [search, setSearch] = useState('')
  return (
    <>
      <SidebarSearchRow>
        <SidebarSearch
          value={search}
          onChange={setSearch}
          placeholder="Search for field…"
          ariaLabel="Search fields"
          disabled={!row}
        />
        <RowOptions row={row} masking={masking} />
      </SidebarSearchRow>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {tab && row ? (
          <Fields
            tab={tabOfRow?.id === tab.id ? tabOfRow : tab}
            row={row}
            masking={masking}
            search={search}
          />
        ) : (
          <NoRow tab={tab} />
        )}
      </div>
    </>
  )
}

interface FieldsProps {
  tab: WorkbenchTab
  row: DetailsRow
  masking: DetailsMasking
  search: string
}

const Fields = memo(function Fields({ tab, row, masking, search }: FieldsProps) {
  const editing = useRowEditing(tab, row)
  const list = useRef<HTMLDivElement>(null)
  const { columns, columnIndex } = row
  const wanted = search.trim().toLowerCase()
  // Collects positions, not columns, because a result may have two columns of one name. With the
  // columns id, name and user_id, a search for " ID " gives 0 and 2; an empty search gives all of
  // them.
  const found = [...columns.keys()].filter((col) =>
    columns[col]!.name.toLowerCase().includes(wanted),
  )
  // Follows the cursor from column to column. FieldRow marks the selected field with aria-current;
  // when the search has filtered that field out, nothing is found and the list stays where it is.
  useEffect(() => {
    list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [columnIndex])
  return (
    <>
      <div ref={list}>
        {found.map((col) => (
          <FieldRow
            key={col}
            row={row}
            col={col}
            isSelected={col === columnIndex}
            masking={masking}
            editing={editing}
          />
        ))}
      </div>
      {found.length === 0 && <SidebarEmpty title={`no field matches "${search}"`} />}
      {row.stored && tab.tableSchema && tab.tableName && (
        <ReferencedBy
          schemaName={tab.tableSchema}
          tableName={tab.tableName}
          columns={columns}
          row={row.stored.row}
          masking={masking}
        />
      )}
    </>
  )
})

function NoRow({ tab }: { tab: WorkbenchTab | undefined }) {
  const engine = useSession((session) => session.activeConfig?.engine ?? 'postgres')
  // Part of the key of the table overview, as are schema and table: when one of them changes, the
  // overview is mounted anew and keeps no state of the former one.
  const session = useSession((session) => session.connectionGen)
  const { kind, tableSchema: schema, tableName: table } = tab ?? {}
  const hint = emptyHint(engine, kind, Boolean(tab?.queryResult))
  return (
    <>
      <SidebarEmpty title="No row selected" hint={hint} />
      {engineCaps(engine).pgExtras && kind === 'table' && schema && table && (
        <TableOverview key={`${session} ${schema}.${table}`} schema={schema} table={table} />
      )}
    </>
  )
}

/**
 * How long the check mark is seen before the menu closes.
 */
const COPIED_MS = 600

function RowOptions({ row, masking }: { row: DetailsRow | null; masking: DetailsMasking }) {
  const [isOpen, setOpen] = useState(false)
  const [isCopied, setCopied] = useState(false)
  // The cleanup stops the timer when the panel goes away. Another copy within this time does not
  // start it again, since isCopied is true already.
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => {
      setCopied(false)
      setOpen(false)
    }, COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])

  function copy(event: MouseEvent) {
    event.preventDefault() // keeps the menu open to show that the row was copied
    if (!row) return
    // After a refusal the menu stays open without the check mark.
    navigator.clipboard.writeText(rowAsJson(row, masking)).then(
      () => setCopied(true),
      () => {}, // the browser may refuse
    )
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Row options">
          <EllipsisVertical />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Row options" align="end" className="w-58">
        <MenuItem
          icon={isCopied ? <Check /> : <Copy />}
          label="Copy row as JSON"
          hint={row && `row ${row.rowNumber.toLocaleString()}`}
          disabled={!row}
          onClick={copy}
        />
      </MenuContent>
    </Popover>
  )
}
