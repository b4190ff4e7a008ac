// Takes a file into a table, an existing or a new one, or runs the SQL in it.

import { useEffect, useMemo, useState } from 'react'
import type {
  ImportFormat,
  ImportPickResult,
  ImportPreviewResult,
} from '../../../shared/imports/import-job'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { usePresenting } from '../../store/presentation/use-presenting'
import type { StructureDialog } from '../../store/structure/use-structure-dialogs'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { Input } from '../../ui/input'
import { Notice } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { CreateDialog } from '../create-dialog'
import { SqlPreview } from '../inputs/sql-preview'
import { TableChooser, type TableName } from '../inputs/table-chooser'
import type { CatalogColumn } from '../read-structure'
import type { StructureDialogProps } from '../structure-dialog-props'
import { useProposal } from '../use-proposal'
import { newColumnsFor, targetsFor, type ColumnMapping } from './column-mapping'
import { tableNameFrom } from './column-names'
import { CsvFields } from './csv-fields'
import { formatBytes } from '../../base/format-bytes'
import { planImport, type ImportPlan } from './import-job'
import { ImportStatus } from './import-status'
import { MappingTable } from './mapping-table'
import { misreadNumbers, previewAsStored } from './preview-as-stored'
import { PreviewRows } from './preview-rows'
import { scriptText } from './script-preview'
import { useMaskedPreview } from './use-masked-preview'
import { useDateOrder } from './use-date-order'
import { useImportFile } from './use-import-file'
import { useImportRun } from './use-import-run'
import { useWritableColumns, type WritableColumns } from './use-writable-columns'

/**
 * The schema is left out because the target already has it.
 */
interface ImportDialogProps extends Omit<StructureDialogProps, 'schema'> {
  readonly target: StructureDialog & { kind: 'import' }
}

/**
 * Holds only whether a changed mapping would be lost, which the body reports and the surrounding
 * dialog needs. Everything else about the import lives in the body.
 */
export function ImportDialog({ open, target, onClose }: ImportDialogProps) {
  const { schema, table } = target
  const [isMapped, setMapped] = useState(false)
  return (
    <CreateDialog
      open={open}
      isChanged={isMapped}
      title={`Import ${table === null ? 'data' : `into ${schema}.${table}`}`}
      description="CSV, TSV, JSON (array of objects), NDJSON or a .sql script. Runs in one transaction; any error rolls everything back."
      onClose={onClose}
    >
      <ImportBody target={target} onClose={onClose} onMappedChange={setMapped} />
    </CreateDialog>
  )
}

type Into = ColumnMapping['into']
/**
 * One constant array, so that the memo of the stored preview isn't computed again at each render
 * while the table's columns are still loading.
 */
const NO_COLUMNS: readonly CatalogColumn[] = []

/**
 * Leads from a file to a run. The file gives a preview, preview and target give a proposed
 * mapping, and these together give a plan, which the Import button starts. Each step is derived
 * from the one before it during rendering, so a change of file, format or target carries through
 * to the plan.
 */
function ImportBody({
  target,
  onClose,
  onMappedChange,
}: Omit<ImportDialogProps, 'open'> & {
  onMappedChange: (isMapped: boolean) => void // whether the user has changed the mapping and not imported yet
}) {
  const { schema } = target
  const reading = useImportFile(target.file)
  const { file, format, preview } = reading
  const dateOrder = useDateOrder()
  const { run, start, cancel, forget } = useImportRun()
  // Opened from a table, the dialog starts with that table; otherwise it starts with a new one.
  // The user can switch in both cases.
  const [into, setInto] = useState<Into>(target.table === null ? 'new' : 'existing')
  // Looked up once, when the body mounts. It is null when no table was given or the given one
  // can't take rows, and the user then has to choose.
  const [table, setTable] = useState(() => offeredTable(schema, target.table))
  // A name that came with the target wins over the one made from the file: Sales Q1.csv gives
  // sales_q1. This is only the starting value, so picking another file has to set the name again.
  const [newName, setNewName] = useState(target.newName ?? (file ? tableNameFrom(file.name) : ''))
  const [isPicking, setPicking] = useState(false) // until the file is here, Import would take the one before it
  // Kept apart from the problem of reading a file, and shown in preference to it.
  const [pickProblem, setPickProblem] = useState<string | null>(null)
  // Reported by the SQL preview, and it counts only for a script: see canImport.
  const [isBlocked, setBlocked] = useState(false)
  // A new table has no columns to look up, so null is passed for it.
  const writable = useWritableColumns(into === 'existing' ? table : null)
  // The proposal depends on all three arguments. The last value tells whether the user has changed
  // it.
  const [mapping, setMapping, isMapped] = useMapping(preview, into, writable)
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)

  // Empty while the columns load and also when they couldn't be read; the second case is shown as
  // a problem below.
  const targets = writable.state === 'loaded' ? writable.columns : NO_COLUMNS
  // The preview after mapping and target types have been taken into account, so the user sees what
  // the table will hold and not just what the file says.
  const stored = useMemo(
    () => preview && previewAsStored(preview, { mapping, targets, dateOrder }),
    [preview, mapping, targets, dateOrder],
  )
  // Only what is displayed goes through the mask. The plan and the check for misread numbers work
  // with the preview itself.
  const shown = useMaskedPreview(stored)
  // Names the columns for the warning about dots, which may stand between thousands but are read
  // as decimal points.
  const misread = preview ? misreadNumbers(preview, mapping, targets) : []

  const isRunning = run.state === 'running'
  // While the import runs and after it is done there is nothing to lose by closing. In any other
  // state, such as after a failure, a changed mapping is at risk again.
  const isMappingAtRisk = isMapped && !isRunning && run.state !== 'done'
  // In an effect, since it sets state in the parent, which mustn't happen during rendering.
  useEffect(() => onMappedChange(isMappingAtRisk), [onMappedChange, isMappingAtRisk])
  const isScript = preview?.format === 'sql'
  // Null only when an existing table is wanted and none has been chosen. Spaces around a new name
  // are dropped here, so the plan and the Open table button use the same name.
  const chosen = into === 'existing' ? table : { schema, name: newName.trim() }
  // Incomplete until the file is read and the columns of the target are no longer loading; a plan
  // made earlier would rest on an old preview or an empty mapping. If no table is chosen, one with
  // an empty name is passed, so that planImport can judge it like an empty new name.
  const plan: ImportPlan =
    file && preview && reading.isRead && writable.state !== 'loading'
      ? planImport({
          fileName: file.name,
          preview,
          mapping,
          table: chosen ?? { schema, name: '' },
        })
      : { state: 'incomplete' }
  // Yields the file or a falsy value and is used only for its truth. A finished run blocks the
  // button, so the same rows aren't put in twice by another click; picking a file forgets that
  // run. The button also needs a plan that is ready.
  const canImport =
    !isReadOnly &&
    !isRunning &&
    !isPicking &&
    run.state !== 'done' &&
    !(isScript && isBlocked) &&
    file

  // Isn't called with await, so errors are caught here and become text in the dialog.
  async function pickFile(): Promise<void> {
    setPickProblem(null)
    setPicking(true)
    try {
      const picked = await ipc.dataImport.pickFile()
      // The user closed the file picker: the earlier file, its mapping and the result of its run
      // stay as they are. The finally block still runs and makes Import available again.
      if (!picked) return
      // The result belongs to the former file. If it stayed, a run that was done would keep Import
      // disabled for the new one.
      forget()
      reading.choose(picked)
      setNewName(tableNameFrom(picked.name))
    } catch (error) {
      setPickProblem(errorText(error))
    } finally {
      setPicking(false)
    }
  }

  // Offered after a finished import of rows, not after a script, which has no single target table.
  function openTable(): void {
    onClose()
    if (!chosen) return
    const { openTable, refreshTable, tabs } = useSession.getState()
    // Taken from the tabs as they were before openTable below, so a tab opened by that call
    // doesn't count. Such a tab reads its rows for the first time and needs no refresh.
    const isOpen = tabs.some(
      (tab) => tab.tableSchema === chosen.schema && tab.tableName === chosen.name,
    )
    void openTable(chosen.schema, chosen.name)
    if (isOpen) refreshTable() // it still shows the rows from before
  }

  return (
    <div className="flex min-h-0 flex-col gap-4">
      <div className="-mx-5 flex min-h-0 flex-col gap-3 overflow-y-auto px-5 py-0.5">
        <FileFields
          file={file}
          format={format}
          disabled={isRunning}
          onPick={() => void pickFile()}
          onFormatChange={reading.changeFormat}
        />
        <Problem>{pickProblem ?? reading.problem}</Problem>
        {preview?.csv && (
          <CsvFields
            csv={{ ...preview.csv, ...reading.csv }}
            disabled={isRunning}
            onChange={reading.changeCsv}
          />
        )}
        {preview && isScript && (
          <section className="flex flex-col gap-1">
            <h3 className="font-semibold">First statements of the script</h3>
            <SqlPreview
              sql={preview.statements?.length ? scriptText(preview) : ''}
              error={null}
              emptyText="No statements found."
              onBlockedChange={setBlocked}
            />
          </section>
        )}
        {shown && !isScript && (
          <>
            <TargetFields
              into={into}
              schema={schema}
              table={table}
              newName={newName}
              disabled={isRunning}
              onIntoChange={setInto}
              onTableChange={setTable}
              onNewNameChange={setNewName}
            />
            <MappingTable
              preview={shown}
              mapping={mapping}
              writable={targets}
              disabled={isRunning}
              onChange={setMapping}
            />
            <PreviewRows preview={shown} />
          </>
        )}
      </div>
      {/* In sight however much there is above. */}
      <div className="flex max-h-40 shrink-0 flex-col gap-2 overflow-y-auto empty:hidden">
        <Problem>{writable.state === 'failed' && writable.message}</Problem>
        <Problem>{plan.state === 'refused' && plan.problem}</Problem>
        <Problem>{isReadOnly && 'This connection is read-only — data cannot be imported.'}</Problem>
        {misread.length > 0 && run.state !== 'done' && (
          <Notice tone="warning">
            <strong>
              1.234 in {misread.map((name) => `“${name}”`).join(', ')} will be stored as a little
              more than one.
            </strong>{' '}
            If the dots stand between thousands, remove them from the file first.
          </Notice>
        )}
        <ImportStatus run={run} isScript={isScript} />
      </div>
      <div className="flex justify-end gap-2">
        {isRunning ? (
          <Button type="button" disabled={run.isCancelling} onClick={() => void cancel()}>
            Cancel import
          </Button>
        ) : (
          <>
            <Button type="button" onClick={onClose}>
              {run.state === 'done' ? 'Close' : 'Cancel'}
            </Button>
            {run.state === 'done' && !isScript && (
              <Button type="button" onClick={openTable}>
                Open table
              </Button>
            )}
            <Button
              type="button"
              variant="primary"
              disabled={!canImport || plan.state !== 'ready'}
              onClick={() => file && plan.state === 'ready' && void start(plan, file.name)}
            >
              Import
            </Button>
          </>
        )}
      </div>
    </div>
  )
}

/** Only one into which rows can be put; a foreign table is not on offer. */
function offeredTable(schema: string, name: string | null): TableName | null {
  // With no schema loaded there is nothing to look in, and the result is null.
  const tables = useSession.getState().schema?.tables ?? []
  // A partitioned table takes rows like a plain one. Any other kind is treated as not found.
  const isOffered = (kind: string) => kind === 'table' || kind === 'partitioned'
  return (
    tables.find(
      (table) => table.schema === schema && table.name === name && isOffered(table.kind),
    ) ?? null
  )
}

/** Proposes a mapping for the columns of the file, which the user can change. */
function useMapping(
  preview: ImportPreviewResult | undefined,
  into: Into,
  writable: WritableColumns,
): ReturnType<typeof useProposal<ColumnMapping>> {
  // Memoized so that the proposal is a new object only when the file, the kind of target or its
  // columns change, and not at each render.
  const proposed = useMemo((): ColumnMapping => {
    // The defaults let the hook run before a file is read; the proposal then has no entries.
    const { columns = [], types = [], csv } = preview ?? {}
    // The columns of a new table come from the file alone, so the writable columns play no part.
    if (into === 'new') return { into, columns: newColumnsFor({ columns, types }) }
    // Until the columns are loaded there are no names to match, and every column of the file is
    // left out.
    const names = writable.state === 'loaded' ? writable.columns.map(({ name }) => name) : []
    // Only formats with CSV options have columns in a fixed order. If no name fits, labels c1 and
    // c2 are put into the table's first two columns, id and name; without an order both are left
    // out. A label such as Order ID finds order_id, since case, spaces and underscores are
    // ignored.
    return { into, targets: targetsFor(columns, names, { hasOrder: csv !== undefined }) }
  }, [preview, into, writable])
  return useProposal(proposed)
}

/**
 * Takes false and null as well, so that callers can write a condition and its text in one
 * expression. Without a text it renders nothing.
 */
function Problem({ children }: { children: string | false | null | undefined }) {
  return children && <FieldError className="whitespace-pre-wrap">{children}</FieldError>
}

const FORMATS: readonly { value: ImportFormat; label: string }[] = [
  { value: 'csv', label: 'CSV' },
  { value: 'tsv', label: 'TSV' },
  { value: 'json', label: 'JSON' },
  { value: 'ndjson', label: 'NDJSON' },
  { value: 'sql', label: 'SQL script' },
]

/**
 * The format can be changed by hand as well as by choosing a file; both are handled by the hook
 * that reads it.
 */
function FileFields({
  file,
  format,
  disabled,
  onPick,
  onFormatChange,
}: {
  file: ImportPickResult | undefined
  format: ImportFormat
  disabled: boolean
  onPick: () => void
  onFormatChange: (format: ImportFormat) => void
}) {
  // While presenting, the full path isn't put into the tooltip. The name and size of the file
  // remain visible.
  const presenting = usePresenting()
  return (
    <div className="flex items-center gap-2">
      <Button type="button" data-autofocus disabled={disabled} onClick={onPick}>
        {file ? 'Choose another file…' : 'Choose file…'}
      </Button>
      <span className="flex min-w-0 flex-1 gap-1" title={presenting ? undefined : file?.path}>
        {file && (
          <>
            <span className="truncate font-mono">{file.name}</span>
            <span className="shrink-0 text-fg-2">· {formatBytes(file.size)}</span>
          </>
        )}
      </span>
      <Select value={format} disabled={disabled} onValueChange={onFormatChange}>
        <SelectTrigger aria-label="File format" className="w-28 shrink-0">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {FORMATS.map(({ value, label }) => (
            <SelectItem key={value} value={value}>
              {label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}

/**
 * Shows the chooser for an existing table or the field for a new name. Both values are held by the
 * caller, so switching back and forth loses neither.
 */
function TargetFields({
  into,
  schema,
  table,
  newName,
  disabled,
  onIntoChange,
  onTableChange,
  onNewNameChange,
}: {
  into: Into
  /**
   * Applies to a new table only, which is created in this schema. An existing one brings its own,
   * and may be chosen from another.
   */
  schema: string
  table: TableName | null
  newName: string
  disabled: boolean
  onIntoChange: (into: Into) => void
  onTableChange: (table: TableName) => void
  onNewNameChange: (name: string) => void
}) {
  return (
    <fieldset disabled={disabled} className="flex items-center gap-3">
      <Segmented
        variant="track"
        ariaLabel="Import target"
        options={[
          { value: 'existing', label: 'Existing table' },
          { value: 'new', label: 'New table' },
        ]}
        value={into}
        onChange={onIntoChange}
      />
      {into === 'existing' ? (
        <TableChooser label="Target table" value={table} onChange={onTableChange} />
      ) : (
        <div className="flex min-w-0 flex-1 items-center gap-1 font-mono">
          <span className="max-w-1/2 shrink-0 truncate text-fg-2">{schema}.</span>
          <Input
            aria-label="New table name"
            spellCheck={false}
            autoComplete="off"
            className="font-mono"
            value={newName}
            onChange={({ target }) => onNewNameChange(target.value)}
          />
        </div>
      )}
    </fieldset>
  )
}
