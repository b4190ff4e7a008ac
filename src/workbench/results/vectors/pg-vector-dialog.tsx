import { Brain, Check, Copy } from 'lucide-react'
import { useMemo, useState } from 'react'
import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type { QueryResult } from '../../../shared/results/query-result'
import { starOf } from '../../store/tables/table-key'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { Field } from '../../ui/field'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { useCopied } from '../../ui/use-copied'
import type { DialogProps } from '../tool-props'
import { MASKED_HINT, useMaskedColumns } from '../use-masked-columns'
import {
  buildNearestSql,
  isVectorColumn,
  OP_FOR,
  parseDim,
  parseTableRef,
  type Distance,
} from './nearest-sql'

const DISTANCES: readonly [Distance, string][] = [
  ['cosine', 'cosine'],
  ['l2', 'L2'],
  ['inner', 'inner'],
]

interface Choice {
  readonly columnName: string
  readonly rowText: string
  readonly distance: Distance
  readonly limitText: string
  readonly source: string
}

/** Writes a query for the rows whose vectors lie nearest to that of a chosen row. */
export function PgVectorDialog(props: DialogProps) {
  // Stays from one opening to the next.
  const [choice, setChoice] = useState<Choice>({
    columnName: '',
    rowText: '0',
    distance: 'cosine',
    limitText: '10',
    source: '',
  })
  const columns = useMemo(() => vectorColumns(props.result), [props.result])
  return (
    <Dialog open={props.open} onOpenChange={props.onOpenChange}>
      <DialogContent className="max-w-180" isChanged={false}>
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <Brain className="size-4" />
            pgvector
          </DialogTitle>
          <DialogDescription>
            Vector dimensions and a nearest-neighbor query builder for this result.
          </DialogDescription>
        </DialogHeader>
        {columns.length === 0 ? (
          <EmptyState title="No vector columns" hint="This result has no pgvector columns." />
        ) : (
          <NearestForm
            {...props}
            columns={columns}
            choice={choice}
            choose={(change) => setChoice({ ...choice, ...change })}
          />
        )}
      </DialogContent>
    </Dialog>
  )
}

interface VectorColumn {
  readonly name: string
  readonly type: string
  readonly index: number
  readonly dimensions: number | undefined
}

function vectorColumns({ columns, rows }: QueryResult): VectorColumn[] {
  return columns.flatMap((column, index) => {
    if (!isVectorColumn(column)) return []
    const first = rows.find((row) => typeof row[index] === 'string' && row[index] !== '')?.[index]
    const dimensions = typeof first === 'string' ? parseDim(first) : undefined
    return [{ name: column.name, type: column.dataTypeName, index, dimensions }]
  })
}

function NearestForm({
  tab,
  result,
  columns,
  choice: { columnName, rowText, distance, limitText, source },
  choose,
  onOpenChange,
}: DialogProps & {
  columns: readonly VectorColumn[]
  choice: Choice
  choose: (change: Partial<Choice>) => void
}) {
  const column = columns.find(({ name }) => name === columnName) ?? columns[0]
  const lastRow = Math.max(0, result.rows.length - 1)
  const row = Math.min(Math.max(Math.trunc(Number(rowText)) || 0, 0), lastRow)
  const isMasked = useMaskedColumns(result).has(column?.index ?? -1)
  const value = column && !isMasked && result.rows[row]?.[column.index]
  const isTable = tab.kind === 'table' && Boolean(tab.tableSchema && tab.tableName)
  const table = isTable
    ? { schema: tab.tableSchema, table: tab.tableName ?? '' }
    : parseTableRef(source)
  // Without a schema, the server decides which table is meant, so its columns are not known here.
  const shown = useSession(({ schema }) =>
    table?.schema ? starOf(schema, table.schema, table.table, POSTGRES_DIALECT) : '*',
  )
  const typedLimit = Number(limitText)
  const sql = buildNearestSql({
    anchor: typeof value === 'string' ? value : undefined,
    column: column?.name,
    distance,
    limit: typedLimit < 0 ? 1 : typedLimit,
    table,
    shown,
  })
  const missing = isMasked
    ? MASKED_HINT
    : table
      ? 'pick an anchor row above'
      : 'enter the source table above'
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(sql))

  return (
    <form
      className="flex flex-col gap-3.5"
      onSubmit={(event) => {
        event.preventDefault()
        if (!sql) return
        useSession.getState().openSqlInNewTab(sql)
        onOpenChange(false)
      }}
    >
      <table className="w-full text-left">
        <thead className="text-12 text-fg-2">
          <tr>
            {['Column', 'Type', 'Dimensions'].map((title) => (
              <th key={title} className="border-b border-line py-1 font-semibold">
                {title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="font-mono text-12">
          {columns.map(({ name, type, index, dimensions }) => (
            <tr key={index}>
              <td className="h-7 border-b border-line-soft">{name}</td>
              <td className="border-b border-line-soft">{type}</td>
              <td className="border-b border-line-soft">Σ {dimensions ?? '?'}</td>
            </tr>
          ))}
        </tbody>
      </table>
      <div className="grid grid-cols-4 gap-3">
        <Field label="Anchor column">
          {(control) => (
            <Select
              value={column?.name ?? ''}
              onValueChange={(name) => choose({ columnName: name })}
            >
              <SelectTrigger {...control}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {[...new Set(columns.map(({ name }) => name))].map((name) => (
                  <SelectItem key={name} value={name}>
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </Field>
        <Field label="Anchor row">
          {(control) => (
            <Input
              {...control}
              type="number"
              min={0}
              max={lastRow}
              value={rowText}
              onChange={({ target }) => choose({ rowText: target.value })}
            />
          )}
        </Field>
        <Field label="Distance">
          {(control) => (
            <Select
              value={distance}
              onValueChange={(value) => choose({ distance: value as Distance })}
            >
              <SelectTrigger {...control}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {DISTANCES.map(([kind, label]) => (
                  <SelectItem key={kind} value={kind}>
                    {label} <span className="font-mono text-12">({OP_FOR[kind]})</span>
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </Field>
        <Field label="Limit">
          {(control) => (
            <Input
              {...control}
              type="number"
              min={1}
              max={1_000}
              value={limitText}
              onChange={({ target }) => choose({ limitText: target.value })}
            />
          )}
        </Field>
      </div>
      {!isTable && (
        <Field label="Source table (required for a SQL result)">
          {(control) => (
            <Input
              {...control}
              aria-invalid={(source.trim() !== '' && !table) || undefined}
              placeholder="schema.table"
              spellCheck={false}
              className="font-mono"
              value={source}
              onChange={({ target }) => choose({ source: target.value })}
            />
          )}
        </Field>
      )}
      <section aria-label="Nearest-neighbor SQL" className="flex min-w-0 flex-col gap-1">
        <div className="flex items-center justify-between text-12 text-fg-2">
          Nearest-neighbor SQL
          <IconButton variant="plain" label="Copy SQL" disabled={!sql} onClick={copy}>
            {isCopied ? <Check /> : <Copy />}
          </IconButton>
        </div>
        <CodeBlock className="max-h-48 overflow-y-auto">{sql || `-- ${missing}`}</CodeBlock>
      </section>
      <DialogFooter>
        <Button type="button" onClick={() => onOpenChange(false)}>
          Close
        </Button>
        <Button type="submit" variant="primary" disabled={!sql}>
          Insert into editor
        </Button>
      </DialogFooter>
    </form>
  )
}
