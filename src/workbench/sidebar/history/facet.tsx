/*
 * Draws a labelled select box from pairs of value and text and hands the chosen value to its
 * caller, which keeps the state.
 */
import { cn } from '../../ui/cn'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'

export interface FacetProps<Value extends string> {
  label: string
  placeholder: string
  value: Value
  options: readonly (readonly [Value, label: string])[]
  onChange: (value: Value) => void
  className: string // its width
}

/** One of the lists above a log that say which of its entries are shown. */
export function Facet<Value extends string>({
  label,
  placeholder,
  value,
  options,
  onChange,
  className,
}: FacetProps<Value>) {
  // The select reports a plain string. The cast holds because the items are made from `options`,
  // whose values are all of type `Value`.
  return (
    <Select value={value} onValueChange={(chosen) => onChange(chosen as Value)}>
      <SelectTrigger aria-label={label} className={cn('shrink-0', className)}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map(([option, text]) => (
          <SelectItem key={option} value={option}>
            {text}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
