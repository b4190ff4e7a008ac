// The memory of the sampled keys as nested rectangles, one for each prefix. Their areas are the memory.

import { plural } from '../../../../shared/plural'
import { typeableKey } from '../../../redis/key-label'
import { cn } from '../../../ui/cn'
import { countText, sizeText } from '../../result/figures'
import type { PrefixNode } from './prefix-tree'
import { squarify, type PlacedItem } from './squarify'

/**
 * The selection belongs to the caller: nothing here keeps state, and a null path leaves every area
 * unpressed.
 */
export interface TreemapProps {
  prefixes: readonly PrefixNode[]
  selected: string | null // the path of a prefix
  onSelect: (path: string) => void
}

/**
 * The selection props travel unchanged through all levels, so a click at any depth reports to the
 * same handler.
 */
export function Treemap({ prefixes, ...selection }: TreemapProps) {
  if (prefixes.length === 0) return null
  return (
    <div
      role="group"
      aria-label="Memory by key prefix"
      className="relative h-65 shrink-0 overflow-hidden rounded-sm"
    >
      <Level prefixes={prefixes} depth={0} {...selection} />
    </div>
  )
}

/**
 * Level and Area call each other: a level places its prefixes, and an area draws a further level
 * for its children while it has the room. Depth only picks the fill.
 */
function Level({ prefixes, depth, ...selection }: TreemapProps & { depth: number }) {
  // Each level is laid out in a square of 100 by 100, so the results serve directly as percentages
  // of the parent box. Siblings of 300 and 100 bytes become 75 and 25 wide, both 100 high. A
  // prefix of zero bytes gets no area.
  return squarify(prefixes, ({ bytes }) => bytes, 100, 100).map((place) => (
    <Area key={place.item.path} place={place} depth={depth} {...selection} />
  ))
}

interface AreaProps extends Omit<TreemapProps, 'prefixes'> {
  place: PlacedItem<PrefixNode> // in percent of the room of its level
  depth: number
}

function Area({ place, depth, selected, onSelect }: AreaProps) {
  const { item, x, y, width, height } = place
  const { name, path, bytes, count, children } = item
  // Measured in percent of the level, so a deeply nested area can pass and still be tiny on
  // screen; the container query then hides its text below 48px. An area of 50 by 10 has no text
  // and no tab stop, yet still takes clicks.
  const isNamed = width >= 9 && height >= 12
  const isSelected = path === selected
  const size = sizeText(bytes)
  // Serves as both tooltip and accessible name, with the full path, since the visible label has
  // only the last name or is missing.
  const facts = `${typeableKey(path)} — ${size}, ${countText(count)} ${plural(count, 'key')}`
  return (
    <div
      className="@container absolute p-px"
      style={{ left: `${x}%`, top: `${y}%`, width: `${width}%`, height: `${height}%` }}
    >
      <button
        type="button"
        title={facts}
        aria-label={facts}
        aria-pressed={isSelected}
        tabIndex={isNamed ? 0 : -1} // or Tab would stop at every sliver on the way past the map
        onClick={() => onSelect(path)}
        className={cn(
          'flex size-full items-start overflow-hidden rounded-xs px-1.5 text-left font-mono text-11/4 outline-none',
          'focus-visible:inset-ring-2 focus-visible:inset-ring-accent',
          FILL[depth] ?? FILL.at(-1),
          isSelected
            ? 'inset-ring-2 inset-ring-accent'
            : 'hover:inset-ring hover:inset-ring-line-strong',
        )}
      >
        {isNamed && (
          <span className="min-w-0 truncate @max-[48px]:hidden">
            {typeableKey(name)} <span className="text-fg-2">{size}</span>
          </span>
        )}
      </button>
      {children.length > 0 && width > 12 && height > 25 && (
        <div className="absolute inset-x-1 top-4.5 bottom-1 bg-background">
          <Level prefixes={children} depth={depth + 1} selected={selected} onSelect={onSelect} />
        </div>
      )}
    </div>
  )
}

/** Paler with each level. */
const FILL = [
  'bg-[color-mix(in_srgb,var(--accent)_34%,var(--control))]',
  'bg-[color-mix(in_srgb,var(--accent)_25%,var(--control))]',
  'bg-[color-mix(in_srgb,var(--accent)_16%,var(--control))]',
]
