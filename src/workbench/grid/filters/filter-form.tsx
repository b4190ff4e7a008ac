/*
 * Draws the popover in which a table filter is added or changed, and writes the outcome to the
 * session store. The form keeps only the user's edits and works out the column, operator and value
 * on each render from those edits, then from the given filter, then from defaults. Saving checks
 * that draft, converts the value for its column, adds or updates the filter and closes the
 * popover. A module variable carries one filter id from the code that adds a filter to the popover
 * that mounts later, so that its form starts open.
 */
import { Plus } from 'lucide-react'
import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { dateReader } from '../../store/edits/edit-target'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import type { TableFilter } from '../../store/session/workbench-tab'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { Input } from '../../ui/input'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectTrigger,
  SelectValue,
} from '../../ui/select'
import { ColumnCombobox } from './column-combobox'
import {
  filterForValue,
  filterProblem,
  newFilterId,
  type FilterDraft,
} from '../../store/tables/filter-draft'
import {
  defaultOperatorFor,
  needsValue,
  operatorLabel,
  operatorsFor,
  type FilterOperator,
} from '../../store/tables/filter-operators'
import { useFilterColumns } from './use-filter-columns'
import { useShownFilterValue } from './use-shown-filter-value'
import { ValueAutocomplete, type FilterValueProps } from './value-autocomplete'

/**
 * Id of the filter whose form should be open when its popover mounts. It lives outside React
 * because it is set before that popover exists.
 */
let unfinished: string | undefined

/** Opens the form of a filter that was added without a value, as soon as the filter is shown. */
export function openFilterForm(filterId: string): void {
  // Has to run before the popover of this filter mounts, since the id is read only for the initial
  // state. A popover that is already mounted does not react to it.
  unfinished = filterId
}

/** Opens the form for a new filter, or for the given one. */
export function FilterPopover({ filter, children }: { filter?: TableFilter; children: ReactNode }) {
  // The check for a filter keeps the popover for a new one closed: without it, a missing id would
  // equal the variable while that is undefined.
  const [open, show] = useState(filter !== undefined && filter.id === unfinished)
  const setOpen = (isOpen: boolean) => {
    // Opening or closing any of these popovers uses up the request, so a popover that mounts again
    // later does not open by itself.
    unfinished = undefined
    show(isOpen)
  }
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        aria-label={filter ? `Filter on ${filter.column}` : 'New filter'}
        className="w-105 p-3"
        onOpenAutoFocus={(event) => {
          const value = (event.currentTarget as Element).querySelector('input')
          // Without this the popover would move the focus to its own choice after the handler.
          // With an operator that takes no value there may be no input, and then nothing is
          // focused here.
          event.preventDefault()
          value?.focus() // what one mostly wants to type; the list of columns opens above it
        }}
        onEscapeKeyDown={(event) => {
          // While suggestions are open, Escape closes only them.
          if ((event.target as Element).ariaExpanded === 'true') event.preventDefault()
        }}
      >
        <FilterForm filter={filter} onDone={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

function FilterForm({ filter, onDone }: { filter: TableFilter | undefined; onDone: () => void }) {
  const columns = useFilterColumns()
  // Name of the column that holds the selected cell, which a new filter proposes. It is empty
  // without a selection or a result.
  const selected = useActiveTabSelect(
    (tab) => tab?.selectedCell && tab.queryResult?.columns[tab.selectedCell.col]?.name,
  )
  // Starts empty, so each field falls through to the filter or to a default. Every handler stores
  // all three fields at once, so after the first edit the draft no longer follows a column list
  // that arrives late.
  const [edited, setEdited] = useState<Partial<FilterDraft>>({})
  const [attempted, setAttempted] = useState(false)
  const form = useRef<HTMLDivElement>(null)
  const typeOf = (name: string) => columns.find((column) => column.name === name)?.dataType

  // What the user has not changed follows the filter or the list of columns, which may still be loading.
  const proposed = columns.find(({ name }) => name === selected) ?? columns[0]
  // These fallbacks use ?? so that an emptied field counts as an edit: with a stored value of
  // "abc" and an edited value of "", the draft holds "" and not "abc".
  const column = edited.column ?? filter?.column ?? proposed?.name ?? ''
  const op = edited.op ?? filter?.op ?? defaultOperatorFor(typeOf(column))
  const value = edited.value ?? filter?.value ?? ''
  // A masked value can be typed over without being shown. Left alone, it stays as it is.
  const shown = useShownFilterValue(filter ?? { column, value: '' })
  // True only while the value is still the stored one and its shown form differs from it. As soon
  // as something else is typed, the field shows what was typed.
  const isHidden = filter !== undefined && value === filter.value && shown !== value
  const draft: FilterDraft = { column, op, value }
  const problem = filterProblem(draft)

  // Keeps the value but not always the operator. An existing filter retains its operator if the
  // new column's type offers it too; otherwise, and for every new filter, the default of that type
  // is taken.
  function chooseColumn(name: string): void {
    const type = typeOf(name)
    const isAllowed = operatorsFor(type).some(({ operators }) =>
      operators.some((operator) => operator.value === op),
    )
    const keepsOperator = filter !== undefined && isAllowed
    setEdited({ column: name, op: keepsOperator ? op : defaultOperatorFor(type), value })
  }

  function save(): void {
    // Set before the check, because the message under the fields appears only after an attempt.
    // From then on it follows the draft and disappears once the problem is solved.
    setAttempted(true)
    if (problem !== undefined) return
    const { addFilter, updateFilter } = useSession.getState()
    const read = dateReader(useSession.getState) // as for a cell: 04.03.2024 is the fourth of March
    // A reading of null or undefined is stored as an empty string, so the saved value is always
    // text.
    const saved = { ...draft, value: read(column, value) ?? '' }
    if (filter) updateFilter(filter.id, saved)
    else addFilter({ id: newFilterId(), ...saved })
    onDone()
  }

  // Shared by all three kinds of value field. They spread it after their own placeholder, so a
  // masked value replaces a hint such as "a, b, c"; the key is left out otherwise, which lets the
  // hint stand.
  const input = {
    value: isHidden ? '' : value,
    ...(isHidden && { placeholder: shown }),
    'aria-label': 'Filter value',
    // Spreading the draft fixes the column and operator as they are now, so the typed text stays
    // with the column it was typed for.
    onChange: (typed: string) => setEdited({ ...draft, value: typed }),
    onEnter: save,
  }
  const isList = op === 'IN' || op === 'NOT IN'
  return (
    <div ref={form} className="flex flex-col gap-2">
      <div className="flex gap-2">
        <ColumnCombobox
          columns={columns}
          value={column}
          onChange={chooseColumn}
          next={() => form.current?.querySelector('input')}
          startsOpen={!filter}
        />
        <Select
          value={op}
          onValueChange={(chosen) => setEdited({ ...draft, op: chosen as FilterOperator })}
        >
          <SelectTrigger aria-label="Operator" className="w-40 shrink-0">
            <SelectValue>{operatorLabel(op)}</SelectValue>
          </SelectTrigger>
          <SelectContent
            onCloseAutoFocus={(event) => {
              const value = form.current?.querySelector('input')
              if (!value) return // "is null" has none
              // Stops the focus from returning to the operator's trigger. The next line moves it
              // to the value only if nothing else has taken it, which is when the body is the
              // active element.
              event.preventDefault()
              if (document.activeElement === document.body) value.focus()
            }}
          >
            {operatorsFor(typeOf(column)).map(({ heading, operators }) => (
              <SelectGroup key={heading}>
                <SelectLabel>{heading}</SelectLabel>
                {operators.map((operator) => (
                  <SelectItem key={operator.value} value={operator.value}>
                    {operator.label}
                  </SelectItem>
                ))}
              </SelectGroup>
            ))}
          </SelectContent>
        </Select>
      </div>
      {/* The button stands beside the value, since suggestions lie over what is below it. */}
      <div className="flex items-center justify-end gap-2">
        {isList && <PlainValue placeholder="a, b, c" {...input} />}
        {op === 'BETWEEN' && <PlainValue placeholder="low, high" {...input} />}
        {needsValue(op) && !isList && op !== 'BETWEEN' && (
          <ValueAutocomplete
            key={column}
            {...input}
            column={column}
            onChoose={(chosen) => setEdited(filterForValue(column, chosen, op))}
          />
        )}
        <Button type="button" variant="primary" className="shrink-0" onClick={save}>
          {filter ? (
            'Save'
          ) : (
            <>
              <Plus /> Add filter
            </>
          )}
        </Button>
      </div>
      {attempted && problem !== undefined && <FieldError>{problem}</FieldError>}
    </div>
  )
}

/**
 * The field for lists and ranges, where the text holds several values and suggestions for a single
 * one would not fit.
 */
function PlainValue({ onChange, onEnter, ...input }: FilterValueProps) {
  return (
    <Input
      {...input}
      className="font-mono"
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event: KeyboardEvent) => {
        // An Enter that confirms text in an input method must not save the filter.
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) onEnter()
      }}
    />
  )
}
