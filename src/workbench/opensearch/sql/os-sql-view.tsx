/*
 * Lets the user write SQL, run or explain it, and look at the rows or the plan. The statement
 * lives in the session store with its tab, while the run, its result, the error and the view mode
 * live in the OpenSearch store. The functions of run-sql write there, and the parts of this view
 * read it by tab id. Table, JSON view and CSV copy each mask the cells themselves. A selected row
 * is held as the row array itself and is found again by identity, which also feeds the details
 * panel.
 */
import { Network } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import type { OsSqlResult } from '../../../shared/opensearch/records'
import { counted } from '../../../shared/plural'
import { useOsStore, useSqlTab } from '../../store/opensearch/use-os-store'
import { copyResult } from '../../results/exports/copy-result'
import { patchTabById } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { cn } from '../../ui/cn'
import { CopyButton } from '../../ui/copy-button'
import { DataTable } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { Pill } from '../../ui/pill'
import { Segmented } from '../../ui/segmented'
import { kbd } from '../../ui/shortcut'
import { Spinner } from '../../ui/spinner'
import { Strip } from '../../ui/strip'
import { caretText, type OsCaret } from '../caret-text'
import { clearInspected } from '../clear-inspected'
import { formatMs } from '../display-texts'
import { displayValue } from '../documents/display-value'
import { useDocumentMasking } from '../documents/document-masking'
import { textColumns } from '../documents/text-columns'
import { EditorBar } from '../editor-bar'
import { isRunShortcut } from '../is-run-shortcut'
import { isSystemIndex } from '../index-rows'
import { JsonAnswer } from '../json-answer'
import { OsCodeEditor } from '../os-code-editor'
import { QueryErrorPanel } from '../query-error-panel'
import { QueryLibraryMenu } from '../query-library-menu'
import { CancelPill, RunPill } from '../run-pill'
import { RunningState } from '../running-state'
import { SplitHandle } from '../split-handle'
import { TimeoutMenu } from '../timeout-menu'
import { cancelOsSql, explainOsSql, loadMoreRows, runOsSql } from './run-sql'

const FIRST_HEIGHT_PX = 240

/** Runs SQL on the cluster. Use the tab's id as the React `key` of this component. */
export function OsSqlView({ tabId }: { tabId: string }) {
  // The text falls back to an empty one when the tab has no SQL yet or is already closed, so the
  // editor has a string in either case.
  const text = useSession(({ tabs }) => tabs.find(({ id }) => id === tabId)?.osSql ?? '')
  const { running, timeoutMs, result, ran } = useSqlTab(tabId)
  const [caret, setCaret] = useState<OsCaret | null>(null)
  const [height, setHeight] = useState(FIRST_HEIGHT_PX)
  const fields = useCompletions(result)
  useInspectedRow(tabId)
  const setText = (osSql: string) => patchTabById(useSession.setState, tabId, { osSql })
  const isBlank = text.trim() === ''
  // What ran was stored trimmed, so the text is trimmed before comparing: a new line at the end
  // does not make the rows outdated. During a run the hint stays off, although the rows below may
  // still be those of the statement before.
  const isOutdated = !running && ran !== null && ran !== text.trim()
  const place = caret ? caretText(caret) : '/_plugins/_sql · OpenSearch SQL plugin'
  return (
    <div
      onKeyDown={(event) => {
        // Key events bubble up to this wrapper, so the shortcut also works when the focus is
        // elsewhere in the view, such as in the table of rows.
        if (!isRunShortcut(event)) return
        event.preventDefault()
        void runOsSql(tabId)
      }}
      className="flex min-h-0 flex-1 flex-col"
    >
      {/* In a low window the rows keep some room. */}
      <div style={{ height }} className="max-h-3/5 min-h-0 shrink">
        <OsCodeEditor
          tabId={tabId}
          language="sql"
          ariaLabel="OpenSearch SQL"
          value={text}
          onChange={setText}
          onRun={() => void runOsSql(tabId)}
          onCaret={setCaret}
          fields={fields}
          className="h-full"
        />
      </div>
      <SplitHandle height={height} onResize={setHeight} />
      <EditorBar
        hint={isOutdated ? 'Below: an earlier statement' : place}
        right={
          <>
            <CancelPill running={running} onCancel={() => cancelOsSql(tabId)} />
            <QueryLibraryMenu
              kinds={['sql']}
              current={{ kind: 'sql', text }}
              onPick={(entry) => setText(entry.text)}
            />
            <TimeoutMenu
              value={timeoutMs}
              onChange={(timeoutMs) => useOsStore.getState().patchSql(tabId, { timeoutMs })}
            />
            <Pill
              title="Show the query plan (_plugins/_sql/_explain)"
              disabled={running || isBlank}
              onClick={() => void explainOsSql(tabId)}
            >
              <Network />
              Explain
            </Pill>
            <RunPill running={running} disabled={isBlank} onRun={() => void runOsSql(tabId)} />
          </>
        }
      />
      <Outcome tabId={tabId} />
      <Footer tabId={tabId} />
    </div>
  )
}

/** The last result stays while the next statement runs. */
function Outcome({ tabId }: { tabId: string }) {
  const { error, running, result, explain, mode } = useSqlTab(tabId)
  // An error hides the rows even if the store still has them, as after a failed "Load more", which
  // keeps the result and drops its cursor.
  if (error !== null) return <QueryErrorPanel message={error} />
  // A plan goes before rows. If there is no plan, this condition has already shown that the result
  // is not null, which is what the assertion in the next line relies on.
  if (mode === 'json' && (explain ?? result) !== null) {
    return explain !== null ? <JsonAnswer value={explain} /> : <ResultAsJson result={result!} />
  }
  if (!result) {
    if (running && explain === null) return <RunningState label="Running query…" />
    return <EmptyState title="No rows yet" hint={`Write a query and press Run (${kbd('⏎')}).`} />
  }
  // This is about columns, not rows: a statement that matched nothing but has columns still gets a
  // table with its header.
  if (result.columns.length === 0) return <EmptyState title="No columns returned" />
  return <ResultTable tabId={tabId} result={result} />
}

function ResultAsJson({ result }: { result: OsSqlResult }) {
  const masking = useDocumentMasking()
  // Masking is a dependency, so the JSON is built anew when it changes, not just when a new result
  // arrives.
  const value = useMemo(() => {
    const { columns, rows, total } = result
    // Masked here, where the names of the columns are known.
    const shown = rows.map((row) =>
      row.map((cell, at) => masking.field(columns[at]?.name ?? '', cell)),
    )
    return { columns, rows: shown, total }
  }, [result, masking])
  return <JsonAnswer value={value} />
}

function ResultTable({ tabId, result }: { tabId: string; result: OsSqlResult }) {
  const { running, selected } = useSqlTab(tabId)
  const { columns, rows } = result
  const masking = useDocumentMasking()
  // Two columns may share a name, as in a join that selects both ids, so the key starts with the
  // position: "0 id" and "1 id". The columns are rebuilt when "Load more" brings a new list of
  // rows, but not when merely the selection changes.
  const drawn = useMemo(
    () =>
      textColumns<readonly unknown[]>(
        columns.map(({ name, type }, at) => ({
          key: `${at} ${name}`,
          name,
          title: `${name} — ${type}`,
          align: NUMERIC_TYPES.has(type.toLowerCase()) ? 'right' : 'left',
          // Masking comes first, so the formatting sees the masked value.
          textOf: (row) => displayValue(masking.field(name, row[at]), type.toLowerCase()),
        })),
        rows,
      ),
    [columns, rows, masking],
  )
  // Using the index as row key works because further pages are appended, so a row keeps its place.
  // They also keep the earlier row arrays, so the selected one is still found by identity. The old
  // rows are dimmed while a statement runs.
  return (
    <DataTable
      ariaLabel="SQL results"
      columns={drawn}
      rows={rows}
      rowKey={(_, index) => index}
      fixedWidths
      selectedIndex={selected && rows.indexOf(selected)}
      onSelect={(row) => useOsStore.getState().patchSql(tabId, { selected: row })}
      className={cn(running && 'opacity-60')}
    />
  )
}

function Footer({ tabId }: { tabId: string }) {
  const { result, explain, error, mode } = useSqlTab(tabId)
  // With a plan but no result the footer stays for its view switch, and the parts that describe
  // rows are left out.
  if (error !== null || (!result && explain === null)) return null
  return (
    <div className="@container/footer shrink-0">
      <Strip footer className="justify-between gap-2 whitespace-nowrap">
        <div className="flex flex-1 basis-0 items-center gap-2">
          <Segmented
            ariaLabel="Result view"
            size="sm"
            options={[
              { value: 'data', label: 'Data', disabled: !result },
              { value: 'json', label: explain === null ? 'JSON' : 'Plan' },
            ]}
            value={mode}
            onChange={(mode) => useOsStore.getState().patchSql(tabId, { mode })}
          />
          {result && (
            <span className="w-0 grow truncate text-12 text-fg-2 tabular-nums">
              {formatMs(result.durationMs)}
            </span>
          )}
        </div>
        {result && <RowCount tabId={tabId} result={result} />}
        <div className="flex flex-1 basis-0 items-center justify-end gap-2">
          <span className="w-0 grow truncate text-right text-12 text-fg-2 tabular-nums @max-[440px]/footer:hidden">
            {result && counted(result.columns.length, 'column')}
          </span>
          {result && <CopyRows result={result} />}
        </div>
      </Strip>
    </div>
  )
}

function CopyRows({ result: { columns, rows, durationMs } }: { result: OsSqlResult }) {
  const masking = useDocumentMasking()
  // Copies the rows loaded so far, not the whole total: with 200 of 9,000 rows loaded, the CSV has
  // 200. Cells are masked at the moment of the click.
  const copyRows = () =>
    copyResult(
      {
        columns: columns.map(columnMeta),
        rows: rows.map((row) =>
          row.map((cell, at) => masking.field(columns[at]?.name ?? '', cell)),
        ),
        rowCount: rows.length,
        durationMs,
      },
      'csv',
    )
  return <CopyButton label="Copy rows as CSV" text="" copy={copyRows} />
}

function RowCount({ tabId, result }: { tabId: string; result: OsSqlResult }) {
  const { loadingCursor } = useSqlTab(tabId)
  const { rows, total, cursor } = result
  // Both are null when there is nothing more to load and nothing loading, which makes this true as
  // well. It does no harm, since the button needs a cursor to appear.
  const isLoading = cursor === loadingCursor
  return (
    <span className="flex items-center gap-2 tabular-nums">
      {counted(rows.length, 'row')}
      {total > rows.length && ` of ${total.toLocaleString()}`}
      {cursor && (
        <Pill disabled={isLoading} onClick={() => void loadMoreRows(tabId)}>
          {isLoading && <Spinner />}
          Load more
        </Pill>
      )}
    </span>
  )
}

/** Returns the words to complete: the names of indexes, and the columns of the last result. */
function useCompletions(result: OsSqlResult | null): readonly string[] {
  // Undefined until an overview has been read; then just the column names are offered.
  const indices = useSession(({ osOverview }) => osOverview?.indices)
  return useMemo(
    () => [
      ...(indices ?? []).filter((index) => !isSystemIndex(index)).map(({ index }) => index),
      ...(result?.columns ?? []).map(({ name }) => name),
    ],
    [indices, result],
  )
}

/** The details panel follows the selected row, also when one comes back to the tab. */
function useInspectedRow(tabId: string): void {
  const { result, selected } = useSqlTab(tabId)
  // Gives -1 when nothing is selected or the selected row is not among the rows of the current
  // result.
  const index = selected ? (result?.rows.indexOf(selected) ?? -1) : -1
  const columns = result?.columns
  // "Load more" replaces the result but keeps its columns and the order of its rows, so none of
  // these dependencies change and the panel is not cleared and filled again.
  useEffect(() => {
    if (!selected || !columns || index < 0) return
    useWorkbench.getState().setInspectedRow({
      tabId,
      rowNumber: index + 1,
      columnIndex: 0,
      row: selected,
      columns: columns.map(columnMeta),
    })
    // React calls this before the effect runs again and when the view goes away, so the panel does
    // not keep a row that is no longer selected here.
    return () => clearInspected(tabId)
  }, [tabId, index, columns, selected])
}

/**
 * The column form that the CSV copy and the details panel take. A column of this result has a type
 * name but no type number, hence the constant 0.
 */
function columnMeta({ name, type }: OsSqlResult['columns'][number]) {
  return { name, dataTypeID: 0, dataTypeName: type }
}

/**
 * The names are in lower case, so a type must be lowered before the lookup: "LONG" is found as
 * "long" and aligned right. Standing below its user is fine, as it is read during rendering, after
 * the module has loaded.
 */
const NUMERIC_TYPES = new Set(
  'byte short integer long float half_float scaled_float double unsigned_long'.split(' '),
)
