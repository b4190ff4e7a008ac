// Finds a value when nobody knows in which table it is.

import { useCallback, useRef, useState, type FormEvent } from 'react'
import { plural } from '../../../shared/plural'
import { watchHand } from '../../base/hand-rests'
import { useSession } from '../../store/use-session'
import { toggled } from '../../base/toggled'
import { tablePkNames } from '../../store/tables/table-key'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { Input } from '../../ui/input'
import { ChoiceLabel } from '../../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { SchemaFilter } from '../inputs/schema-field'
import { rowFilters } from './found-cells'
import { SearchHitSection } from './search-hit-section'
import {
  CLASS_CHOICES,
  DEFAULT_SEARCH_CLASSES,
  DEFAULT_SEARCH_LIMIT,
  SEARCH_CLASS_LABEL,
  SEARCH_OPS,
  type SearchClass,
  type SearchOp,
} from './search-sql'
import {
  STATEMENT_TIMEOUT_MS,
  useDbSearch,
  type SearchHit,
  type SearchProgress,
} from './use-db-search'

interface DbSearchDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

export function DbSearchDialog(props: DbSearchDialogProps) {
  // Undefined without an active connection. A new id is a new key, so React drops the whole search
  // state, hits and folded sections included, and starts from an empty form.
  const connectionId = useSession((session) => session.activeConfig?.id)
  // What was found in one database cannot be opened in another.
  return <DatabaseSearch key={connectionId} {...props} />
}

/**
 * The inputs are read together when the form is submitted, so typing afterwards does not alter the
 * results on screen. Those are shown with last, the term they were searched with, and not with the
 * term that is in the input now.
 */
function DatabaseSearch({ open, onOpenChange }: DbSearchDialogProps) {
  const termField = useRef<HTMLInputElement>(null)
  const [term, setTerm] = useState('')
  const [op, setOp] = useState<SearchOp>('contains')
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [classes, setClasses] = useState<ReadonlySet<SearchClass>>(new Set(DEFAULT_SEARCH_CLASSES))
  // Kept as text so that the field can be empty or half typed; it becomes a number on submit.
  const [limitText, setLimitText] = useState(String(DEFAULT_SEARCH_LIMIT))
  // Null means no single schema is chosen, and the search then spans several of them.
  const [schemaChoice, setSchemaChoice] = useState<string | null>(null)
  const [tableFilter, setTableFilter] = useState('')
  // Keys of the sections whose rows are hidden. It lists the folded ones, not the open ones, so
  // that a table that turns up during a search is open without further work.
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  const search = useDbSearch()
  const { hits, progress, last, note } = search

  // Gathers the inputs into one search. Nothing is awaited or returned here: hits, progress and
  // the closing note arrive through the state of useDbSearch.
  function start(event: FormEvent) {
    // Otherwise the browser would send the form itself and reload the page.
    event.preventDefault()
    // A table found again can come back under the same key, and an old fold would then hide its
    // new rows.
    setFolded(new Set())
    // Reads the leading digits only: '50 rows' gives 50 and '12.9' gives 12.
    const limit = Number.parseInt(limitText, 10)
    const spec = { term, op, caseSensitive, classes: [...classes], limit }
    void search.run(spec, { schema: schemaChoice, tableFilter })
  }

  // Needs no dependencies, as the updater gets the current set. The stable function lets the
  // memoized sections skip rendering when another one is folded.
  const toggleSection = useCallback((key: string) => setFolded((keys) => toggled(keys, key)), [])
  // Opens one found row in its table and closes the dialog. The order matters: load the columns,
  // make sure the user has not moved on, read the key, build the filters, and close only once
  // there is something to open.
  const openRow = useCallback(
    async (
      { schema, table, columns, matched }: SearchHit,
      row: readonly unknown[],
      found: readonly string[],
    ) => {
      if (!open) return // the second press of a double click, while the dialog fades
      const names = columns.map(({ name }) => name)
      const { ensureSchemaColumns, openForeignRow } = useSession.getState()
      // Has to be taken before the wait, since it is asked afterwards. If the answer is no by
      // then, the row is not opened and the dialog stays as it is.
      const handRests = watchHand()
      await ensureSchemaColumns(schema) // tells its key
      if (!handRests()) return
      // Read again after the wait: a structure taken from the state before it would not have the
      // columns that were just loaded.
      const { schema: structure } = useSession.getState()
      const key = tablePkNames(structure, schema, table)
      // With a key of (a, b) and both values present, a becomes first and b goes into more.
      // Without a complete key a single found cell has to do. The cells marked on the page come
      // before the columns named by the hit, so the row is looked up by what the user saw.
      const [first, ...more] = rowFilters(names, row, key, [...found, ...matched])
      // Neither a full key nor a found cell with a value: nothing can point at the row, so the
      // dialog stays open.
      if (!first) return
      // Not awaited, so the dialog closes at once and does not wait for the table to load.
      void openForeignRow(schema, table, first.column, first.value, more)
      onOpenChange(false)
    },
    [open, onOpenChange],
  )

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        isChanged={false}
        className="flex h-[min(720px,100%-48px)] max-w-224 flex-col gap-0 overflow-hidden p-0"
        onOpenAutoFocus={(event) => {
          // By default the dialog would focus its first control, which is the choice of
          // comparison. The user wants to type the term right away.
          event.preventDefault()
          termField.current?.focus()
        }}
      >
        <DialogHeader className="px-5 pt-5 pb-3">
          <DialogTitle>Search in database</DialogTitle>
          <DialogDescription>
            Find a text or number across tables. Runs read-only with a {STATEMENT_TIMEOUT_MS / 1000}
            s limit per table.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={start} className="flex shrink-0 flex-col gap-2 px-5 pb-3">
          <div className="flex gap-2">
            <Select value={op} onValueChange={(chosen) => setOp(chosen as SearchOp)}>
              <SelectTrigger aria-label="How to compare" className="w-36 shrink-0">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {SEARCH_OPS.map(({ id, label }) => (
                  <SelectItem key={id} value={id}>
                    {label}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
            <Input
              ref={termField}
              aria-label="Text or number to find"
              placeholder="Text or number to find"
              className="font-mono"
              value={term}
              onChange={(event) => setTerm(event.target.value)}
            />
            {progress && (
              <Button type="button" size="sm" className="h-6.5 w-20" onClick={search.cancel}>
                Cancel
              </Button>
            )}
            <Button variant="primary" size="sm" className="h-6.5 w-20" disabled={term === ''}>
              Search
            </Button>
          </div>
          <div className="flex flex-wrap items-center gap-2">
            <SchemaFilter
              value={schemaChoice}
              onChange={setSchemaChoice}
              className="w-36 shrink-0"
            />
            <Input
              aria-label="Table name contains"
              placeholder="Table name contains"
              className="w-44 font-mono"
              value={tableFilter}
              onChange={(event) => setTableFilter(event.target.value)}
            />
            <ChoiceLabel className="ml-2">
              Rows per table
              <Input
                inputMode="numeric"
                className="w-14"
                value={limitText}
                onChange={(event) => setLimitText(event.target.value)}
              />
            </ChoiceLabel>
            <ChoiceLabel className="ml-2">
              <Checkbox
                checked={caseSensitive}
                onCheckedChange={(checked) => setCaseSensitive(checked === true)}
              />
              Match case
            </ChoiceLabel>
          </div>
          <fieldset className="flex min-h-6 flex-wrap items-center gap-x-4 gap-y-1">
            <legend className="float-left text-fg-2">Columns of type</legend>
            {CLASS_CHOICES.map((type) => (
              <ChoiceLabel key={type}>
                <Checkbox
                  checked={classes.has(type)}
                  onCheckedChange={() => setClasses((chosen) => toggled(chosen, type))}
                />
                {SEARCH_CLASS_LABEL[type]}
              </ChoiceLabel>
            ))}
          </fieldset>
        </form>
        <StatusLine progress={progress} note={note} hits={hits} />
        <div className="flex min-h-0 flex-1 flex-col overflow-y-auto border-t border-line">
          {hits.length === 0 && !progress && (
            <EmptyState
              title={
                last
                  ? `No matches for “${last.term}”.`
                  : 'Results are grouped by table. Click a row to open it.'
              }
            />
          )}
          {last &&
            hits.map((hit) => (
              <SearchHitSection
                key={hit.key}
                hit={hit}
                term={last}
                isFolded={folded.has(hit.key)}
                onToggle={toggleSection}
                onOpenRow={openRow}
              />
            ))}
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Shows one of three things: nothing before the first search, the progress while one runs, or its
 * note together with the totals.
 */
function StatusLine({
  progress,
  note,
  hits,
}: {
  progress: SearchProgress | null
  note: string
  hits: readonly SearchHit[]
}) {
  if (!progress && !note) return null
  const rows = hits.reduce((sum, hit) => sum + hit.rows.length, 0)
  // Failed tables also have an entry in hits and must not count as tables with matches. Hits of 3
  // rows and 1 row plus a failed one without rows give '4 rows in 2 tables.'
  const tables = hits.filter(({ error }) => error === undefined).length
  const found = `${rows} ${plural(rows, 'row')} in ${tables} ${plural(tables, 'table')}.`
  // A total of 0 means the tables are not known yet. done counts the finished ones, so the one in
  // work is done + 1: with 2 of 5 finished it reads 'Searching 3 of 5'. The minimum keeps the end
  // at 5 of 5 instead of 6 of 5.
  return (
    <div
      aria-live="polite"
      className="flex shrink-0 items-center gap-2 px-5 pb-2 text-12 text-fg-2 tabular-nums"
    >
      {progress ? (
        <>
          <span className="shrink-0">
            {progress.total > 0
              ? `Searching ${Math.min(progress.done + 1, progress.total)} of ${progress.total}`
              : 'Preparing…'}
          </span>
          <span className="min-w-0 flex-1 truncate font-mono">{progress.current}</span>
          {progress.total > 0 && (
            <progress
              aria-label="Tables searched"
              className="h-1 w-40 shrink-0 appearance-none overflow-hidden rounded-pill bg-control [&::-webkit-progress-bar]:bg-transparent [&::-webkit-progress-value]:bg-accent"
              value={progress.done}
              max={progress.total}
            />
          )}
        </>
      ) : (
        `${note} ${found}`
      )}
    </div>
  )
}
