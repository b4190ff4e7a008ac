// The pieces of which the lists of the structure view are made. Not a `DataTable`: its rows are all of one
// height, and these have fields.

import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../../ui/cn'

export interface HeadCell {
  readonly label: string
  readonly width?: number | string // one without it takes the rest
}

/**
 * The title names both the section and the table for screen readers. When isEmpty is set, the
 * children aren't rendered at all and the word none takes the place of the whole table, head
 * included.
 */
export function Section({
  title,
  head,
  isEmpty = false,
  children,
}: {
  title: string
  head: readonly HeadCell[]
  isEmpty?: boolean
  children: ReactNode
}) {
  return (
    <section aria-label={title} className="pb-3">
      <h2 className="px-2 pt-2 pb-1.5 font-semibold">{title}</h2>
      {isEmpty ? (
        <p className="px-2 text-fg-2">none</p>
      ) : (
        <table
          aria-label={title}
          className="w-full min-w-195 table-fixed border-separate border-spacing-0"
        >
          <thead>
            <tr>
              {head.map(({ label, width }, index) => {
                // A column without a label holds the row actions, so it gets a plain td instead of
                // a header cell with no name. It also takes the sticky classes, to stay above the
                // action cells when the table scrolls sideways.
                const Cell = label === '' ? 'td' : 'th'
                return (
                  <Cell
                    key={index}
                    style={{ width }}
                    className={cn(
                      'h-6.5 truncate border-y border-r border-y-line border-r-line-soft bg-surface px-2 text-left text-12 font-semibold',
                      label === '' && stays,
                    )}
                  >
                    {label}
                  </Cell>
                )
              })}
            </tr>
          </thead>
          <tbody>{children}</tbody>
        </table>
      )}
    </section>
  )
}

const stays = 'sticky right-0 z-1 border-l border-l-line-soft' // in view when the table is wider

export type RowLook = 'plain' | 'edited' | 'added' | 'dropped'

/**
 * Every look sets a ground of its own, plain too, because the sticky action cell has bg-inherit
 * and takes its background from the row.
 */
const grounds: Readonly<Record<RowLook, string>> = {
  plain: 'bg-background',
  edited: 'bg-background [&>:first-child]:shadow-[inset_2px_0_var(--warning)]',
  added: 'bg-(--row-insert)',
  dropped: 'bg-(--row-delete) text-fg-2',
}

/**
 * The remaining props are spread last, so a className given by the caller replaces the ground
 * instead of joining it.
 */
export function Row({ look = 'plain', ...row }: ComponentProps<'tr'> & { look?: RowLook }) {
  return <tr className={grounds[look]} {...row} />
}

/**
 * A cell with a field gives up its padding, so that the field can reach the borders; other cells
 * cut off long text. Unlike in Row, className is taken out of the props and merged with the cell's
 * own classes.
 */
export function Cell({
  isField = false,
  isEdited = false,
  sans = false,
  className,
  ...cell
}: ComponentProps<'td'> & { isField?: boolean; isEdited?: boolean; sans?: boolean }) {
  return (
    <td
      className={cn(
        'h-6 border-r border-b border-line-soft align-top text-13/6',
        isField ? 'p-0' : 'truncate px-2',
        sans ? 'font-sans' : 'font-mono',
        isEdited && 'bg-(--cell-edit)',
        className,
      )}
      {...cell}
    />
  )
}

/** The last cell of a row, for its one action. */
export function ActionCell(cell: ComponentProps<'td'>) {
  return <Cell isField sans className={cn(stays, 'bg-inherit')} {...cell} />
}
