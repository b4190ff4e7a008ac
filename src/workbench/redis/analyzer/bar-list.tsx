/*
 * Draws each group as a line with its label, a bar, its size and its key count, in the order
 * given.
 */
import { fmtBytes } from '../../../shared/redis/memory-analyzer-texts'

export interface Share {
  readonly label: string
  readonly count: number
  readonly bytes: number
}

/** Which part of the memory each group of keys takes. */
export function BarList({ ariaLabel, rows }: { ariaLabel: string; rows: readonly Share[] }) {
  if (rows.length === 0) return <p className="py-1 text-12 text-fg-2">No keys</p>
  // Bars are measured against the largest group, not the total: with 400 bytes at most, 100 bytes
  // fill 25%. A tiny share is raised to 1% to stay visible. A group of 0 bytes gets width 0 before
  // the division, which would be 0 / 0 if all were empty.
  const most = Math.max(...rows.map(({ bytes }) => bytes))
  return (
    <ul aria-label={ariaLabel} className="flex flex-col">
      {rows.map(({ label, count, bytes }, index) => (
        <li
          key={index}
          title={`${label}: ${bytes.toLocaleString('en-US')} bytes in ${count.toLocaleString('en-US')} keys`}
          className="grid h-6 grid-cols-[minmax(0,3fr)_minmax(0,2fr)_auto] items-center gap-3 text-12"
        >
          <span className="truncate font-mono">{label}</span>
          <span className="h-1.5 rounded-pill bg-control">
            <span
              className="block h-full rounded-pill bg-fg-3"
              style={{ width: bytes === 0 ? 0 : `${Math.max(1, (100 * bytes) / most)}%` }}
            />
          </span>
          <span className="min-w-24 text-right text-fg-2 tabular-nums">
            {fmtBytes(bytes)} · {count.toLocaleString('en-US')}
          </span>
        </li>
      ))}
    </ul>
  )
}
