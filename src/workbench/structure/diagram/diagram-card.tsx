import { KeyRound, Link, Table2 } from 'lucide-react'
import { memo } from 'react'
import { cn } from '../../ui/cn'
import { cardHeight, CARD_WIDTH, columnsOnCard, type ColumnMode, type Point } from './card-geometry'
import type { ErColumn, ErNode } from './er-graph'

export interface CardProps {
  node: ErNode
  at: Point
  mode: ColumnMode
  isDimmed: boolean
  isMatch: boolean
  isLegible: boolean // large enough to read; otherwise the columns are left out
  onOpen: (node: ErNode) => void
}

/** One table. The canvas around it answers the pointer, and finds the card by its `data-card`. */
export const Card = memo(function Card(props: CardProps) {
  const { node, at, mode, isDimmed, isMatch, isLegible, onOpen } = props
  const { id, schema, name } = node
  const columns = isLegible ? columnsOnCard(node, mode) : []
  return (
    <article
      data-card={id}
      aria-label={id}
      style={{ left: at.x, top: at.y, width: CARD_WIDTH, height: cardHeight(node, mode) }}
      className={cn(
        'absolute overflow-hidden rounded-sm outline-1 -outline-offset-1 outline-line-strong outline-solid',
        isLegible ? 'bg-background' : 'bg-control', // from far away, its line is too thin to be seen
        isDimmed && 'opacity-35',
        isMatch && 'outline-2 outline-offset-0 outline-accent',
      )}
    >
      <button
        type="button"
        data-card-title=""
        aria-label={`Open ${id}`}
        title={`${id} — click to open, drag to move`}
        // Only answers the keyboard. A press of the pointer may become a drag, so the canvas handles it.
        onClick={(event) => event.detail === 0 && onOpen(node)}
        className={cn(
          'flex h-7 w-full cursor-pointer items-center gap-1.5 bg-control px-2 text-left text-12 font-semibold outline-none',
          'focus-visible:shadow-[inset_0_0_0_2px_var(--accent)]',
        )}
      >
        <Table2 aria-hidden className="size-3 shrink-0 text-fg-2" />
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {schema !== 'public' && (
          <span className="max-w-20 shrink-0 truncate text-11 font-normal text-fg-2">{schema}</span>
        )}
      </button>
      <ul className="pt-0.5">
        {columns.map((column) => (
          <ColumnRow key={column.name} column={column} />
        ))}
      </ul>
    </article>
  )
})

function ColumnRow({ column: { name, type, pk, fk, nullable } }: { column: ErColumn }) {
  return (
    <li className="flex h-5 items-center gap-1.5 px-2 text-12">
      <span className="flex w-3 shrink-0 justify-center text-accent-text">
        {pk ? (
          <KeyRound role="img" aria-label="Primary key" className="size-2.5" />
        ) : (
          fk && <Link role="img" aria-label="Foreign key" className="size-2.5" />
        )}
      </span>
      <span className={cn('min-w-0 flex-1 truncate font-mono', !nullable && 'font-medium')}>
        {name}
      </span>
      <span className="max-w-22.5 shrink-0 truncate font-mono text-11 text-fg-3">{type}</span>
    </li>
  )
}
