// Turns chosen tables into source text for a program.

import { Check, Copy } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import { toggled } from '../../base/toggled'
import { SqlCodeEditor } from '../../editor/sql-code-editor'
import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { ChoiceLabel } from '../../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Strip } from '../../ui/strip'
import { useCopied } from '../../ui/use-copied'
import { useRowWindow } from '../../ui/use-row-window'
import { generateCode, TARGETS, type CodeTarget } from './generate-code'

interface CodegenDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/**
 * The selection, filter and target are kept here and not in the parts below, so they outlast a
 * closed dialog for as long as this component stays mounted. TableList changes the first two, and
 * Code reads the selection together with the target.
 */
export function CodegenDialog({ open, onOpenChange }: CodegenDialogProps) {
  const schema = useSession((session) => session.schema)
  // Holds the strings made by nameOf, not table objects. A reloaded schema brings new objects, but
  // the strings still match them.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [filter, setFilter] = useState('')
  const [target, setTarget] = useState<CodeTarget>('ts')

  // Runs at each opening and adds the table of the active tab to what was already selected. It
  // reads the store through getState instead of subscribing, so changing tabs while the dialog is
  // open does not tick anything.
  useEffect(() => {
    if (!open) return
    const session = useSession.getState()
    const tab = activeTab(session)
    // Without an active tab, or with a tab that shows no table, both names are undefined, no table
    // matches and the selection stays as it was.
    const shown = session.schema?.tables.find(
      ({ schema, name }) => schema === tab?.tableSchema && name === tab?.tableName,
    )
    // The set is copied because React compares state by identity and would not render again for a
    // set changed in place. The updater form gives the latest selection without making it a
    // dependency of the effect.
    if (shown) setSelected((keys) => new Set(keys).add(nameOf(shown)))
  }, [open])

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        isChanged={false}
        className="flex h-[min(720px,100%-48px)] max-w-248 flex-col overflow-hidden"
      >
        <DialogHeader>
          <DialogTitle>Generate code</DialogTitle>
          <DialogDescription className="sr-only">
            Pick tables and a target to generate type or model code.
          </DialogDescription>
        </DialogHeader>
        <div className="flex min-h-0 flex-1 overflow-hidden rounded-sm border border-line">
          <TableList
            tables={schema?.tables ?? []}
            filter={filter}
            selected={selected}
            onFilterChange={setFilter}
            onSelect={setSelected}
          />
          <Code schema={schema} selected={selected} target={target} onTargetChange={setTarget} />
        </div>
        <DialogFooter>
          <Button type="button" onClick={() => onOpenChange(false)}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * One string serves as selection key, React key, label and the text that the filter searches:
 * schema public and table orders give public.orders. TableList and Code must both use it, or
 * ticked tables would not be found.
 */
function nameOf({ schema, name }: SchemaTable): string {
  return `${schema}.${name}`
}

/**
 * Has to agree with the h-6 of each row, which is 24 px at the usual root size of 16 px. If only
 * one of them changes, the padding and the visible slice drift away from the scroll position.
 */
const ROW_PX = 24

function TableList({
  tables,
  filter,
  selected,
  onFilterChange,
  onSelect,
}: {
  tables: readonly SchemaTable[]
  filter: string
  /**
   * Treated as immutable: a change hands a whole new set to onSelect.
   */
  selected: ReadonlySet<string>
  onFilterChange: (filter: string) => void
  onSelect: (selected: ReadonlySet<string>) => void
}) {
  const area = useRef<HTMLDivElement>(null)
  // An empty or blank filter becomes '', which every name includes, so all tables are listed.
  const wanted = filter.trim().toLowerCase()
  // Scrolling renders this component again, so the filtered list is kept until the tables or the
  // cleaned filter change. Adding a space after "ord" filters nothing anew.
  const visible = useMemo(
    () => tables.filter((table) => nameOf(table).toLowerCase().includes(wanted)),
    [tables, wanted],
  )
  // Only the rows from start to end are rendered, and the two empty divs around them take the
  // height of the rest. With 1000 matches the list is 24,000 px high, though few rows are in the
  // DOM.
  const rows = useRowWindow(area, visible.length, { rowHeightPx: ROW_PX })
  return (
    <section aria-label="Tables" className="flex w-72 shrink-0 flex-col border-r border-line">
      <Strip>
        <SidebarSearch
          value={filter}
          placeholder="Filter tables…"
          className="h-6"
          onChange={onFilterChange}
        />
      </Strip>
      <div ref={area} className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        {visible.length === 0 && (
          <EmptyState
            title="No tables"
            hint={wanted === '' ? undefined : 'No tables match the filter.'}
          />
        )}
        <div className="shrink-0" style={{ height: rows.topPadPx }} />
        {visible.slice(rows.start, rows.end).map((table) => {
          const name = nameOf(table)
          return (
            <ChoiceLabel
              key={name}
              title={name}
              className="h-6 shrink-0 px-2.5 font-mono hover:bg-hover has-data-[state=checked]:bg-selection"
            >
              <Checkbox
                checked={selected.has(name)}
                onCheckedChange={() => {
                  // The tick is set first and the columns are requested afterwards without
                  // waiting, so the checkbox answers at once. Code generates again when the store
                  // holds a new schema object.
                  onSelect(toggled(selected, name))
                  void useSession.getState().ensureSchemaColumns(table.schema)
                }}
              />
              <span className="min-w-0 flex-1 truncate">{name}</span>
            </ChoiceLabel>
          )
        })}
        <div className="shrink-0" style={{ height: rows.bottomPadPx }} />
      </div>
      <Strip footer className="justify-between pl-2.5 text-12 text-fg-2 tabular-nums">
        {selected.size} selected
        {selected.size > 0 && (
          <Button type="button" variant="ghost" size="xs" onClick={() => onSelect(new Set())}>
            Clear
          </Button>
        )}
      </Strip>
    </section>
  )
}

/**
 * Shows the generated code. It is a component of its own, so that code is generated only while the dialog is
 * open.
 */
function Code({
  schema,
  selected,
  target,
  onTargetChange,
}: {
  schema: SchemaInfo | null
  selected: ReadonlySet<string>
  target: CodeTarget
  onTargetChange: (target: CodeTarget) => void
}) {
  // Passed on for the SQL target, whose quoting depends on the engine. The other targets take no
  // notice of it.
  const engine = useSession((session) => session.activeConfig?.engine)
  // Filtering the schema's tables puts the code in schema order, whatever the order of the clicks.
  // The schema must be a dependency, since columns can arrive after a table was ticked. An empty
  // string means that there is nothing to show, which also disables the copy button.
  const code = useMemo(() => {
    const tables = schema?.tables.filter((table) => selected.has(nameOf(table))) ?? []
    return schema && tables.length > 0 ? generateCode(target, schema, tables, engine) : ''
  }, [schema, selected, target, engine])
  // Copies the code itself and not the editor's text, which is a placeholder while no code exists.
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(code))
  return (
    <section aria-label="Code" className="flex min-w-0 flex-1 flex-col">
      <Strip className="justify-between">
        <Select value={target} onValueChange={onTargetChange}>
          <SelectTrigger aria-label="Target" className="h-6 w-52">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {TARGETS.map(({ value, label }) => (
              <SelectItem key={value} value={value}>
                {label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <IconButton
          variant="plain"
          label="Copy code"
          title="Copy"
          disabled={code === ''}
          onClick={copy}
        >
          {isCopied ? <Check /> : <Copy />}
        </IconButton>
      </Strip>
      <div className="min-h-0 flex-1">
        <SqlCodeEditor
          readOnly
          isDocument
          hideOverviewRuler
          {...(target !== 'sql' && { languageId: 'plaintext' })}
          ariaLabel="Generated code"
          value={code || '// pick tables on the left'}
        />
      </div>
    </section>
  )
}
