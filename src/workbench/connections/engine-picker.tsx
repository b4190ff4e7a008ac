/*
 * Shows the engines as tiles that behave as one radio group. The parent owns the chosen engine;
 * clicks and arrow keys only report a new one through `onChange`. Just the chosen tile is in the
 * tab order, so Tab passes the group in one step and the arrows move within it.
 */
import type { KeyboardEvent } from 'react'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { allEngines, ENGINES } from '../../shared/engines/engine-facts'
import { arrowTarget } from '../ui/arrow-target'
import { ENGINE_ICON } from './engine-look'

/** Tooltips for the engines that open more than their name says. */
const ALSO: { readonly [engine in ConnectionEngine]?: string } = {
  mysql: 'MySQL and MariaDB',
  duckdb: 'DuckDB databases, and CSV, Excel, Parquet and JSON files',
}

export function EnginePicker({
  value,
  onChange,
}: {
  value: ConnectionEngine
  onChange: (engine: ConnectionEngine) => void
}) {
  function chooseWithKeys(event: KeyboardEvent<HTMLElement>) {
    const next = arrowTarget(
      event.key,
      ['ArrowLeft', 'ArrowRight'],
      allEngines.indexOf(value),
      allEngines.length,
    )
    // A key that leads to no tile keeps its default behaviour.
    if (next === undefined) return
    event.preventDefault()
    onChange(allEngines[next]!)
    // The same index serves `allEngines` and the children, so the tiles must stay direct children
    // in that order. Focus is moved by hand, because a new `tabIndex` does not move it.
    const tile = event.currentTarget.children[next]
    if (tile instanceof HTMLElement) tile.focus()
  }

  return (
    <div
      role="radiogroup"
      aria-label="Engine"
      onKeyDown={chooseWithKeys}
      className="mb-4.5 grid grid-cols-7 gap-1"
    >
      {allEngines.map((engine) => {
        const Icon = ENGINE_ICON[engine]
        return (
          <button
            key={engine}
            type="button"
            role="radio"
            aria-checked={engine === value}
            title={ALSO[engine]}
            tabIndex={engine === value ? 0 : -1}
            onClick={() => onChange(engine)}
            className="flex min-w-0 flex-col items-center gap-1.25 rounded-md pt-2.25 pb-1.75 text-11/3.5 text-fg-2 outline-none hover:bg-hover focus-visible:shadow-focus aria-checked:bg-selection aria-checked:font-medium aria-checked:text-fg"
          >
            <Icon className="size-4.5" />
            <span className="max-w-full truncate">{ENGINES[engine].label}</span>
          </button>
        )
      })}
    </div>
  )
}
