import { useState, type FormEvent } from 'react'
import type { SchemaColumn } from '../../shared/schema/schema-info'
import type { DialogProps } from './tool-props'
import { errorText } from '../../shared/errors/error-text'
import { selectNewestRow } from '../grid/cells/select-newest-row'
import { useSession } from '../store/use-session'
import { isSetByServer } from '../store/tables/set-by-server'
import { tableColumns } from '../store/tables/table-key'
import { Button } from '../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../ui/dialog'
import { Field } from '../ui/field'
import { FieldError } from '../ui/field-error'
import { Input } from '../ui/input'
import { useDiscardQuestion } from '../ui/use-discard-question'

/** A form for a new row of a table. The row is only staged. */
export function InsertRowDialog({ tab, open, onOpenChange }: DialogProps) {
  const [isTyped, setTyped] = useState(false)
  const [askFirst, question] = useDiscardQuestion(isTyped && 'what you entered')
  if (tab.kind !== 'table') return null
  function close() {
    setTyped(false)
    onOpenChange(false)
  }
  return (
    <Dialog open={open} onOpenChange={() => askFirst(close)}>
      <DialogContent
        className="max-w-120 grid-rows-[auto_minmax(0,1fr)] overflow-hidden"
        onInput={() => setTyped(true)}
      >
        <DialogHeader>
          <DialogTitle>Insert row</DialogTitle>
          <DialogDescription>
            {tab.tableSchema}.{tab.tableName} — blanks use column defaults or NULL. The row is added
            to the pending changes and inserted when you commit.
          </DialogDescription>
        </DialogHeader>
        <InsertForm tab={tab} onDone={close} />
        {question}
      </DialogContent>
    </Dialog>
  )
}

function InsertForm({ tab, onDone }: { tab: DialogProps['tab']; onDone: () => void }) {
  const schema = useSession((session) => session.schema)
  const columns = tableColumns(schema, tab.tableSchema ?? '', tab.tableName ?? '')
  // A field that was never typed into leaves the column to the database, an emptied one may mean NULL.
  const [typed, setTyped] = useState<ReadonlyMap<string, string>>(new Map())
  const [refusal, setRefusal] = useState<string>()

  function add(event: FormEvent) {
    event.preventDefault()
    try {
      useSession.getState().insertRow(Object.fromEntries(typed))
      selectNewestRow()
      onDone()
    } catch (error) {
      setRefusal(errorText(error))
    }
  }

  return (
    <form onSubmit={add} className="flex min-h-0 flex-col gap-4">
      <div className="-mx-5 flex min-h-0 flex-col gap-3 overflow-y-auto px-5 py-0.5">
        {columns
          .filter((column) => !isSetByServer(column))
          .map((column) => (
            <Field key={column.name} label={<ColumnLabel column={column} />}>
              {(control) => (
                <Input
                  {...control}
                  spellCheck={false}
                  placeholder={placeholder(column)}
                  value={typed.get(column.name) ?? ''}
                  onChange={({ target }) => setTyped(new Map(typed).set(column.name, target.value))}
                  className="font-mono"
                />
              )}
            </Field>
          ))}
      </div>
      {refusal !== undefined && <FieldError>{refusal}</FieldError>}
      <DialogFooter>
        <Button type="button" onClick={onDone}>
          Cancel
        </Button>
        <Button type="submit" variant="primary">
          Add row
        </Button>
      </DialogFooter>
    </form>
  )
}

function ColumnLabel({ column }: { column: SchemaColumn }) {
  const { name, dataType, isPrimaryKey, isNullable, hasDefault } = column
  const notes = [
    isPrimaryKey && 'pk',
    !isNullable && !hasDefault && 'required',
    hasDefault && 'default',
  ]
  return (
    <span className="flex items-baseline gap-1.5">
      <span className="min-w-0 truncate font-mono">{name}</span>
      <span className="shrink-0 font-mono text-11 font-normal text-fg-2">{dataType}</span>
      <span className="shrink-0 text-11 font-normal text-fg-2">
        {notes.filter(Boolean).join(' · ')}
      </span>
    </span>
  )
}

function placeholder({ hasDefault, isNullable }: SchemaColumn): string {
  return hasDefault ? '(default)' : isNullable ? '(null)' : ''
}
