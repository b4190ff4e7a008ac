// Exports the rows of a result to the clipboard or to a file.

import { Check, Copy, Download } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { ExportFormat } from '../../../shared/exports/export-job'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { insertRules } from '../../store/tables/set-by-server'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { Segmented } from '../../ui/segmented'
import { useCopied } from '../../ui/use-copied'
import type { ToolProps } from '../tool-props'
import { ToolPopover } from '../tool-popover'
import { copyResult } from './copy-result'
import { exportName } from './export-loaded-result'
import { exportTargetTable, fullExportOf } from './full-export'
import { pickRows } from './pick-rows'
import { useExportJob } from './use-export-job'

const files = [
  { format: 'csv', label: 'CSV' },
  { format: 'json', label: 'JSON' },
  { format: 'sql', label: 'SQL INSERT' },
] as const

const copies = [
  { format: 'markdown', label: 'Markdown' },
  { format: 'html', label: 'HTML' },
  { format: 'tsv', label: 'TSV' },
] as const

export function ExportPopover({ tab, result }: ToolProps) {
  const [open, setOpen] = useState(false)
  const [wantsAll, setWantsAll] = useState(false)
  const choose = useEffectEvent((event: Event) => {
    if ((event as CustomEvent<string>).detail !== tab.id) return // that tab was closed
    setWantsAll(true)
    setOpen(true)
  })
  useEffect(() => {
    const asked = (event: Event) => choose(event)
    window.addEventListener('ketrel:choose-export', asked)
    return () => window.removeEventListener('ketrel:choose-export', asked)
  }, [])
  const ticked = tab.selectedRows.size
  return (
    <ToolPopover
      label="Export…"
      title={ticked > 0 ? `Export — ${ticked.toLocaleString()} selected rows` : 'Export results'}
      icon={<Download />}
      heading="Export"
      open={open}
      onOpenChange={(isOpen) => {
        setOpen(isOpen)
        setWantsAll(false)
      }}
    >
      {/* The choices are reset each time it opens, and when the first row is ticked. */}
      <ExportChoices
        key={String(ticked > 0)}
        tab={tab}
        result={result}
        wantsAll={wantsAll}
        close={() => setOpen(false)}
      />
    </ToolPopover>
  )
}

type Scope = 'selected' | 'all' | 'full'

function ExportChoices({
  tab,
  result,
  wantsAll,
  close,
}: ToolProps & { wantsAll: boolean; close: () => void }) {
  const { selectedRows, tableSchema, tableName } = tab
  const hasSelection = selectedRows.size > 0
  const [scope, setScope] = useState<Scope>(wantsAll ? 'full' : hasSelection ? 'selected' : 'all')
  const schema = useSession((session) => session.schema)
  const activeConfig = useSession((session) => session.activeConfig)
  const offeredFull = useMemo(
    () => fullExportOf({ schema, activeConfig }, tab, result),
    [schema, activeConfig, tab, result],
  )

  const full = scope === 'full' ? offeredFull : undefined
  const chosenRows = scope === 'selected' ? selectedRows : undefined
  const targetTable =
    tab.kind === 'table'
      ? exportTargetTable(tableSchema, tableName, dialectFor(activeConfig?.engine))
      : undefined
  const rules = insertRules(schema, tableSchema ?? '', tableName ?? '')
  const scopes = [
    ...(hasSelection ? [scopeOption('selected', 'Selected', selectedRows.size)] : []),
    scopeOption('all', offeredFull ? 'Loaded' : 'All rows', pickRows(result).rows.length),
    ...(offeredFull ? [scopeOption('full', offeredFull.label)] : []),
  ]

  function save(format: ExportFormat) {
    const name = exportName(tab.title)
    const source = full ?? { rows: pickRows(result, chosenRows).rows }
    const request = {
      format,
      defaultPath: chosenRows ? `${name}-selected` : name,
      columns: result.columns,
      ...(targetTable && { targetTable }),
      ...(rules && { insertRules: rules }),
      ...source,
    }
    void useExportJob.getState().start(request)
    close()
  }

  return (
    <div className="flex flex-col gap-3 p-3.5">
      {scopes.length > 1 && (
        <Segmented<Scope>
          variant="track"
          stretch
          ariaLabel="Export scope"
          value={scope}
          onChange={setScope}
          options={scopes}
        />
      )}
      {result.truncated && !full && (
        <p className="text-12 text-fg-2">
          Only the first {result.rows.length.toLocaleString()} rows were loaded.
          {offeredFull && ` Choose "${offeredFull.label}" to export everything.`}
        </p>
      )}
      <div className="grid grid-cols-[1fr_auto_auto] items-center gap-x-2 gap-y-1">
        <span className="col-start-2 w-9 text-center text-12 text-fg-2">copy</span>
        <span className="w-9 text-center text-12 text-fg-2">file</span>
        {files.map(({ format, label }) => (
          <FormatRow
            key={format}
            format={format}
            label={label}
            copyRefusal={full && 'Only loaded rows can be copied'}
            copy={() => copyResult(result, format, { chosenRows, targetTable, insertRules: rules })}
            save={() => save(format)}
          />
        ))}
      </div>
      <div className="flex flex-wrap items-center gap-1 border-t border-line pt-3">
        <span className={cn('text-12 text-fg-2', full ? 'w-full pb-1' : 'flex-1')}>
          {full ? 'Copy only the loaded rows as' : 'Copy as'}
        </span>
        {copies.map(({ format, label }) => (
          <CopyAsButton
            key={format}
            label={label}
            copy={() => copyResult(result, format, { chosenRows })}
          />
        ))}
      </div>
    </div>
  )
}

function scopeOption(value: Scope, label: string, count?: number) {
  return {
    value,
    label: (
      <>
        {label}
        {count !== undefined && (
          <span className="text-12 text-fg-2 tabular-nums">{count.toLocaleString()}</span>
        )}
      </>
    ),
  }
}

function FormatRow({
  format,
  label,
  copyRefusal,
  copy,
  save,
}: {
  format: ExportFormat
  label: string
  copyRefusal: string | undefined
  copy: () => Promise<void>
  save: () => void
}) {
  const [isCopied, copyNow] = useCopied(copy)
  return (
    <>
      <span className="flex min-w-0 items-baseline gap-1.5">
        {label} <span className="text-12 text-fg-2">.{format}</span>
      </span>
      <IconButton
        label={`Copy ${label}`}
        title={copyRefusal ?? `Copy ${label} to clipboard`}
        disabled={copyRefusal !== undefined}
        className="mx-1.5"
        onClick={copyNow}
      >
        {isCopied ? <Check /> : <Copy />}
      </IconButton>
      <IconButton
        label={`Download ${label}`}
        title={`Download .${format} file`}
        className="mx-1.5"
        onClick={save}
      >
        <Download />
      </IconButton>
    </>
  )
}

function CopyAsButton({ label, copy }: { label: string; copy: () => Promise<void> }) {
  const [isCopied, copyNow] = useCopied(copy)
  return (
    <Button type="button" size="xs" title={`Copy ${label} to clipboard`} onClick={copyNow}>
      {isCopied ? <Check /> : <Copy />}
      {label}
    </Button>
  )
}
