import { useMemo, useState, type FormEvent, type ReactNode } from 'react'
import { counted } from '../../../shared/plural'
import { loadedRowsNote } from '../cells/bulk-result'
import { stageWrites } from '../cells/stage-cells'
import { useCellTypes } from '../cells/use-cell-types'
import type { GridModel } from '../grid-model'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { cn } from '../../ui/cn'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { ChoiceLabel } from '../../ui/label'
import { isTextLikeType } from './is-text-like-type'
import { describeReplacements, type FindOptions } from './replace-texts'
import { searchedCells } from './searched-texts'
import { useReplacements } from './use-replacements'

export interface FindReplaceDialogProps {
  readonly grid: GridModel
  readonly col: number | undefined // of the selected cell
  readonly options: FindOptions // kept by the caller for the next time
  readonly onOptions: (options: FindOptions) => void
  readonly onClose: () => void
}

/** Changes a text in many cells at once, and says beforehand in how many. */
export function FindReplaceDialog({
  grid,
  col,
  options,
  onOptions,
  onClose,
}: FindReplaceDialogProps) {
  const { columns, masking, rows, tab, textAt } = grid
  const types = useCellTypes(tab, grid.result.columns)
  const column = columns.find(({ originalIndex }) => originalIndex === col)
  const [scope, setScope] = useState<'column' | 'text-columns'>(column ? 'column' : 'text-columns')
  const textColumns = columns.filter(
    ({ col: { dataTypeName }, originalIndex }) =>
      isTextLikeType(dataTypeName) && !masking.masked.has(originalIndex),
  )
  const isSearchable =
    column !== undefined &&
    types[column.originalIndex]?.kind !== 'bytea' &&
    !masking.masked.has(column.originalIndex)
  const chosen = scope === 'text-columns' ? textColumns : isSearchable ? [column] : []
  const cols = JSON.stringify(chosen.map(({ originalIndex }) => originalIndex))
  const searched = useMemo(
    () => searchedCells({ rows, textAt }, JSON.parse(cols) as number[]),
    [rows, textAt, cols],
  )
  const found = useReplacements(searched.texts, options)
  const count = found?.changed.length ?? 0
  const error = options.find === '' ? undefined : found?.error
  const loaded = rows.filter(({ insert }) => !insert).length
  const loadedNote = loadedRowsNote(loaded, tab.totalRowCount)
  const change = (patch: Partial<FindOptions>) => onOptions({ ...options, ...patch })

  function apply(event: FormEvent) {
    event.preventDefault()
    if (!found || count === 0) return
    const writes = found.changed.map(({ index, text }) => ({
      ...searched.cells[index]!,
      value: text,
    }))
    stageWrites(grid, writes, { verb: 'Replaced', alwaysNamesLoadedRows: true })
    onClose()
  }

  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="max-w-120" isChanged={false /* its options are kept */}>
        <DialogHeader>
          <DialogTitle>Find & replace in results</DialogTitle>
          <DialogDescription>
            Replacements are staged as pending edits so you can review them before committing.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={apply} className="grid gap-3">
          <Field label="Find">
            {(control) => (
              <Input
                {...control}
                placeholder="Find"
                spellCheck={false}
                value={options.find}
                onChange={({ target }) => change({ find: target.value })}
                className="font-mono"
              />
            )}
          </Field>
          <Field label="Replace with">
            {(control) => (
              <Input
                {...control}
                placeholder={
                  options.regex ? 'Replace with (use $1, $2 for groups)' : 'Replace with'
                }
                spellCheck={false}
                value={options.replace}
                onChange={({ target }) => change({ replace: target.value })}
                className="font-mono"
              />
            )}
          </Field>
          <div role="radiogroup" aria-label="Where to look" className="flex flex-col gap-1.5">
            <ScopeChoice
              isChosen={scope === 'column'}
              isDisabled={!column}
              onChoose={() => setScope('column')}
            >
              Current column {column ? <code>{column.col.name}</code> : '(select a cell first)'}
            </ScopeChoice>
            <ScopeChoice
              isChosen={scope === 'text-columns'}
              onChoose={() => setScope('text-columns')}
            >
              All text columns ({textColumns.length})
            </ScopeChoice>
          </div>
          <div className="flex flex-wrap gap-x-4 gap-y-1.5">
            {switches.map(({ name, label }) => (
              <ChoiceLabel key={name}>
                <Checkbox
                  checked={options[name]}
                  onCheckedChange={(checked) => change({ [name]: checked === true })}
                />
                {label}
              </ChoiceLabel>
            ))}
          </div>
          <div role="status" className="min-h-9 text-12 text-fg-2">
            <p className={cn('wrap-anywhere', error !== undefined && 'text-danger-text')}>
              {error ??
                (options.find === ''
                  ? 'Type something to find.'
                  : found
                    ? describeReplacements(found)
                    : 'Searching…')}
            </p>
            {loadedNote !== undefined && error === undefined && <p>{loadedNote}</p>}
          </div>
          <DialogFooter>
            <Button type="button" onClick={onClose}>
              Cancel
            </Button>
            <Button type="submit" variant="primary" disabled={count === 0}>
              {count === 0 ? 'Replace' : `Stage ${counted(count, 'replacement')}`}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

const switches = [
  { name: 'caseSensitive', label: 'Match case' },
  { name: 'wholeCell', label: 'Whole cell' },
  { name: 'regex', label: 'Regular expression' },
] as const

function ScopeChoice({
  isChosen,
  isDisabled = false,
  onChoose,
  children,
}: {
  isChosen: boolean
  isDisabled?: boolean
  onChoose: () => void
  children: ReactNode
}) {
  return (
    <ChoiceLabel>
      <input
        type="radio"
        name="find-scope"
        checked={isChosen}
        disabled={isDisabled}
        onChange={onChoose}
        className={cn(
          'size-3.5 shrink-0 appearance-none rounded-full bg-field inset-ring inset-ring-line-strong outline-none',
          'checked:border-4 checked:border-accent-fill checked:bg-white checked:inset-ring-transparent focus-visible:shadow-focus',
        )}
      />
      <span className="min-w-0 truncate">{children}</span>
    </ChoiceLabel>
  )
}
