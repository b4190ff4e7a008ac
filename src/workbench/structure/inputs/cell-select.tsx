import { useState, type ReactNode } from 'react'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'

export interface CellSelectProps<Value extends string> {
  label: string
  value: Value
  options: readonly { readonly value: Value; readonly content: ReactNode }[]
  disabled?: boolean
  onChange: (value: Value) => void
}

/** A choice that is made in its cell of a table. The cell draws the lines. */
export function CellSelect<Value extends string>({
  label,
  value,
  options,
  disabled = false,
  onChange,
}: CellSelectProps<Value>) {
  const [open, setOpen] = useState(false)
  return (
    <Select
      open={open}
      onOpenChange={setOpen}
      value={value}
      disabled={disabled}
      onValueChange={onChange}
    >
      <SelectTrigger
        aria-label={label}
        className="h-6 rounded-xs bg-transparent inset-ring-transparent"
      >
        <SelectValue>{options.find((option) => option.value === value)?.content}</SelectValue>
      </SelectTrigger>
      {/* A closed list costs as much as an open one, and a table has one in each row. */}
      {open && (
        <SelectContent>
          {options.map((option) => (
            <SelectItem key={option.value} value={option.value}>
              {option.content}
            </SelectItem>
          ))}
        </SelectContent>
      )}
    </Select>
  )
}
