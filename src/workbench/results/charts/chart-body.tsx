/*
 * Lets the user pick a chart type, an X column and Y columns, and hands the resulting points to
 * the drawing. The numeric columns are found first, because both default axes depend on them.
 * Choices live in local state and win over the defaults; the points are then rebuilt from the
 * result on each render, with their labels passed through the column masking. When there is
 * nothing to plot, a message takes the place of the drawing.
 */
import { useMemo, useState } from 'react'
import type { QueryResult } from '../../../shared/results/query-result'
import { useColumnMasking } from '../../store/presentation/use-column-masking'
import { Button } from '../../ui/button'
import { EmptyState } from '../../ui/empty-state'
import { Field } from '../../ui/field'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { buildSeries, defaultLabelColumn, findNumericColumns } from './build-series'
import { ChartDrawing, type ChartKind } from './chart-drawing'

/**
 * The value kept in the state, with the word shown for it, in menu order.
 */
const KINDS: readonly (readonly [ChartKind, string])[] = [
  ['bar', 'Bar'],
  ['line', 'Line'],
  ['area', 'Area'],
]

/** Draws a result as a chart. It begins with columns that mostly fit. */
export function ChartBody({ result }: { result: QueryResult }) {
  const [kind, setKind] = useState<ChartKind>('bar')
  // Sampling the cells is repeated for a new result, not when a choice changes.
  const numeric = useMemo(() => findNumericColumns(result), [result])
  // Undefined means that nothing was chosen yet, so the X axis follows the default for the current
  // result.
  const [chosenX, setX] = useState<string>()
  const [chosenY, setY] = useState<readonly string[]>([])
  const x = chosenX ?? defaultLabelColumn(result, numeric)
  // An empty choice falls back to the first numeric column. With columns a and b, a is drawn at
  // first; pressing b gives [b], and pressing b again empties the choice, so a returns. Pressing b
  // while a is the default stores [a, b], since the buttons build on y and not on chosenY.
  const y = chosenY.length > 0 ? chosenY : numeric.slice(0, 1)
  const masked = useColumnMasking(undefined)
  // buildSeries stops at 200 rows, so the number of points can be lower than the number of rows.
  // For 1000 rows the note below the fields says that the first 200 are drawn. Labels are masked
  // here, after they became text, under the name of the X column.
  const points = buildSeries(result, x, y).map((point) => ({
    ...point,
    label: masked(x, point.label),
  }))
  // Names serve as keys and values of the entries, so a repeated name is listed once, and a column
  // without a name is not offered.
  const names = [...new Set(result.columns.map(({ name }) => name))].filter(Boolean)
  return (
    <div className="flex min-h-full flex-col gap-3 bg-background p-4">
      <div className="grid grid-cols-3 gap-3">
        <Field label="Type">
          {(control) => (
            <Select value={kind} onValueChange={(chosen) => setKind(chosen as ChartKind)}>
              <SelectTrigger {...control} className="w-full">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {KINDS.map(([value, label]) => (
                  <SelectItem key={value} value={value}>
                    {label}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </Field>
        <Field label="X axis">
          {(control) => (
            <Select value={x} onValueChange={setX}>
              <SelectTrigger {...control} className="w-full">
                <SelectValue placeholder="—" />
              </SelectTrigger>
              <SelectContent>
                {names.map((name) => (
                  <SelectItem key={name} value={name}>
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </Field>
        <Field label="Y axis">
          {({ id }) => (
            <div
              id={id}
              role="group"
              aria-label="Y axis"
              className="flex max-h-20 min-h-6.5 min-w-0 flex-wrap items-center gap-1 overflow-y-auto"
            >
              {numeric.length === 0 && <span className="text-fg-3">none</span>}
              {numeric.map((name) => (
                <Button
                  key={name}
                  type="button"
                  size="sm"
                  aria-pressed={y.includes(name)}
                  title={name}
                  className="max-w-full font-mono text-12"
                  onClick={() =>
                    setY(y.includes(name) ? y.filter((one) => one !== name) : [...y, name])
                  }
                >
                  <span className="truncate">{name}</span>
                </Button>
              ))}
            </div>
          )}
        </Field>
      </div>
      {points.length > 0 && points.length < result.rows.length && (
        <p className="text-12 text-fg-2">
          Only the first {points.length.toLocaleString()} of {result.rows.length.toLocaleString()}{' '}
          rows are drawn. Group them in SQL to see all.
        </p>
      )}
      <div className="flex min-h-70 flex-1 items-center justify-center">
        {numeric.length === 0 ? (
          <EmptyState title="No numeric columns" hint="No numeric columns to plot." />
        ) : points.length === 0 ? (
          <EmptyState title="No Y column selected" hint="Pick at least one numeric Y column." />
        ) : (
          <ChartDrawing kind={kind} points={points} names={y} />
        )}
      </div>
    </div>
  )
}
