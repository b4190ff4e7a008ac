/*
 * Draws the line-by-line difference between two statements as a grid. The diff is computed once
 * per pair of texts and gives rows, which are folded, same or changed. Where the container is wide
 * enough, a row fills two cells, old text left and new text right; otherwise the cells stack and
 * copies that would say the same twice are hidden.
 */
import { useMemo } from 'react'
import { counted } from '../../../shared/plural'
import { diffStatements, type DiffRow, type Segment } from './diff-statements'
import { cn } from '../../ui/cn'

/** Two versions of a statement side by side, or one below the other where there is no room for that. */
export function StatementDiff({ before, after }: { before: string; after: string }) {
  const rows = useMemo(() => diffStatements(before, after), [before, after])
  return (
    <div className="@container/diff">
      <div className="grid overflow-hidden rounded-sm bg-control py-1 font-mono text-12/4.5 @lg/diff:grid-cols-2">
        <h4 className="hidden px-2.5 pb-1 font-sans text-fg-2 @lg/diff:block">Original</h4>
        <h4 className="hidden px-2.5 pb-1 font-sans text-fg-2 @lg/diff:block">Suggested</h4>
        {rows.map((row, index) => (
          <Row key={index} row={row} />
        ))}
      </div>
    </div>
  )
}

/**
 * A row must fill both columns of the wide grid, or the rows after it would slip to the wrong
 * side. That is why a folded row spans two columns and the other kinds return two cells.
 */
function Row({ row }: { row: DiffRow }) {
  switch (row.kind) {
    case 'folded':
      return (
        <p className="px-2.5 font-sans text-fg-2 @lg/diff:col-span-2">
          … {counted(row.count, 'unchanged line')}
        </p>
      )
    // The second copy is for the right column and is hidden in the narrow layout.
    case 'same':
      return (
        <>
          <Line>{row.text}</Line>
          <Line className="hidden @lg/diff:flex">{row.text}</Line>
        </>
      )
    case 'changed':
      return (
        <>
          <Changed segments={row.left} does="remove" />
          <Changed segments={row.right} does="add" />
        </>
      )
  }
}

const looks = {
  remove: { mark: '−', line: 'bg-(--row-delete)', word: 'bg-danger/30' },
  add: { mark: '+', line: 'bg-(--row-insert)', word: 'bg-success/35' },
}

function Changed({
  segments,
  does,
}: {
  segments: readonly Segment[] | undefined
  does: keyof typeof looks
}) {
  const { mark, line, word } = looks[does]
  // A line that exists on one side has no segments on the other. The empty cell holds its place in
  // the wide grid and takes no room in the narrow one.
  if (!segments) return <span className="hidden @lg/diff:block" />
  return (
    <Line mark={mark} className={line}>
      {segments.map(({ text, changed }, index) => (
        <span key={index} className={changed ? word : undefined}>
          {text}
        </span>
      ))}
    </Line>
  )
}

function Line({
  mark = '',
  className,
  children,
}: {
  mark?: string
  className?: string
  children: React.ReactNode
}) {
  // The mark cannot be selected, so copying the code leaves out the plus and minus signs. The
  // minimum height keeps an empty line visible.
  return (
    <div className={cn('flex min-h-4.5 min-w-0 px-2.5', className)}>
      <span className="w-4 shrink-0 text-fg-2 select-none">{mark}</span>
      <code className="min-w-0 wrap-anywhere whitespace-pre-wrap">{children}</code>
    </div>
  )
}
