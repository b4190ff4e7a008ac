import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import type { SchemaTable } from '../../../shared/schema/schema-info'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { fieldLook } from '../../ui/field-look'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { SearchList } from '../../ui/search-list'

export type TableName = Pick<SchemaTable, 'schema' | 'name'>

export interface TableChooserProps {
  id?: string
  label: string
  disabled?: boolean
  value: TableName | null
  onChange: (table: TableName) => void
}

/** Chooses a table of the database that holds rows of its own. */
export function TableChooser({ id, label, disabled, value, onChange }: TableChooserProps) {
  const [open, setOpen] = useState(false)
  const schema = useSession((session) => session.schema)
  const tables = (schema?.tables ?? []).filter(
    ({ kind }) => kind === 'table' || kind === 'partitioned',
  )
  const nameOf = ({ schema, name }: TableName) => `${schema}.${name}`
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        id={id}
        type="button"
        role="combobox"
        aria-label={label}
        disabled={disabled}
        className={cn(fieldLook, 'flex h-6.5 w-full min-w-0 items-center gap-1.5 px-2 text-left')}
      >
        <span className={cn('min-w-0 flex-1 truncate', value ? 'font-mono' : 'text-fg-3')}>
          {value ? nameOf(value) : 'Choose a table'}
        </span>
        <ChevronDown className="size-3 text-fg-2" />
      </PopoverTrigger>
      <PopoverContent
        aria-label="Tables"
        sideOffset={4}
        className="w-(--radix-popover-trigger-width) p-0"
      >
        <SearchList
          label="Search tables"
          placeholder="Search tables…"
          items={tables}
          textOf={nameOf}
          empty="No matching table"
          maxHeight={240}
          onChoose={(table) => {
            onChange(table)
            setOpen(false)
          }}
        >
          {(table) => <span className="truncate font-mono">{nameOf(table)}</span>}
        </SearchList>
      </PopoverContent>
    </Popover>
  )
}
