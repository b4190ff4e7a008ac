import { Check, ChevronDown } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { cn } from '../../ui/cn'
import { fieldLook } from '../../ui/field-look'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { namedFirst } from '../../ui/fuzzy-match'
import { OptionDetail, SearchList } from '../../ui/search-list'

export interface ColumnComboboxProps {
  columns: readonly SchemaColumn[]
  value: string
  onChange: (column: string) => void
  /** Returns the element that takes the focus once a column is chosen. */
  next: () => HTMLElement | null | undefined
  startsOpen?: boolean
}

/** Finds a column by its name or by its type. */
export function ColumnCombobox({
  columns,
  value,
  onChange,
  next,
  startsOpen = false,
}: ColumnComboboxProps) {
  const [open, setOpen] = useState(false)
  const isChosen = useRef(false)
  // Opens after the popover around it, or the list would lie below that.
  useEffect(() => setOpen(startsOpen), [startsOpen])
  const chosen = columns.find(({ name }) => name === value)
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        role="combobox"
        aria-label="Column"
        className={cn(fieldLook, 'flex h-6.5 min-w-0 flex-1 items-center gap-1.5 px-2 text-left')}
      >
        {chosen ? (
          <>
            <span className="truncate font-mono">{chosen.name}</span>
            <span className="min-w-0 flex-1 truncate font-mono text-11 text-fg-3">
              {chosen.dataType}
            </span>
          </>
        ) : (
          <span className="flex-1 text-fg-3">column…</span>
        )}
        <ChevronDown className="size-3 text-fg-2" />
      </PopoverTrigger>
      <PopoverContent
        aria-label="Column"
        sideOffset={4}
        className="w-80 p-0"
        onCloseAutoFocus={(event) => {
          if (isChosen.current) event.preventDefault()
          isChosen.current = false
        }}
      >
        <SearchList
          label="Search columns"
          placeholder="Search columns…"
          items={columns}
          textOf={({ name, dataType }) => `${name} ${dataType}`}
          search={namedFirst}
          empty="No matching column"
          maxHeight={280}
          isChosen={({ name }) => name === value}
          startsAtChosen
          onChoose={({ name }) => {
            // The choice takes effect before the list has faded: the next key is already meant for the value.
            flushSync(() => onChange(name))
            const target = next()
            isChosen.current = target != null
            target?.focus()
            setOpen(false)
          }}
        >
          {({ name, dataType }) => (
            <>
              <Check className={cn(name !== value && 'invisible')} />
              <span className="min-w-0 flex-auto truncate font-mono">{name}</span>
              <OptionDetail>{dataType}</OptionDetail>
            </>
          )}
        </SearchList>
      </PopoverContent>
    </Popover>
  )
}
