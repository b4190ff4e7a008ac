import { Check, X } from 'lucide-react'
import { useSession } from '../../store/use-session'
import type { TableFilter } from '../../store/session/workbench-tab'
import { cn } from '../../ui/cn'
import { FilterPopover } from './filter-form'
import { useShownFilterValue } from './use-shown-filter-value'
import { needsValue, operatorLabel } from '../../store/tables/filter-operators'

export function EditableFilterChip({ filter }: { filter: TableFilter }) {
  const { id, column, op } = filter
  const value = useShownFilterValue(filter)
  const isOn = filter.enabled !== false
  const { updateFilter, removeFilter } = useSession.getState()
  return (
    <span
      className={cn(
        'flex h-6 shrink-0 items-center rounded-sm bg-control pr-1 pl-1.5',
        !isOn && 'opacity-55',
      )}
    >
      <button
        type="button"
        role="checkbox"
        aria-checked={isOn}
        aria-label={`${isOn ? 'Disable' : 'Enable'} filter on ${column}`}
        title={`${isOn ? 'Disable' : 'Enable'} this filter`}
        onClick={() => updateFilter(id, { enabled: !isOn })}
        className={cn(
          'flex size-3.5 items-center justify-center rounded-xs outline-none focus-visible:shadow-focus',
          isOn ? 'bg-accent-fill text-white' : 'bg-field inset-ring inset-ring-line-strong',
        )}
      >
        {isOn && <Check className="size-2.5 stroke-[1.5px]" />}
      </button>
      <FilterPopover filter={filter}>
        <button
          type="button"
          title="Edit filter"
          className="flex h-6 items-center gap-1.5 rounded-xs px-1.5 font-mono text-12 outline-none focus-visible:shadow-focus"
        >
          <span>{column}</span>
          <span className="font-sans text-fg-2">{operatorLabel(op)}</span>
          {needsValue(op) && (
            <span className="max-w-40 truncate whitespace-pre">{value || "''"}</span>
          )}
        </button>
      </FilterPopover>
      <button
        type="button"
        aria-label={`Remove filter on ${column}`}
        title="Remove filter"
        onClick={() => removeFilter(id)}
        className="flex size-4 items-center justify-center rounded-xs text-fg-3 outline-none hover:text-fg focus-visible:shadow-focus"
      >
        <X className="size-3" />
      </button>
    </span>
  )
}
