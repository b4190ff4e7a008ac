/*
 * Collects notices from the state of a comparison and stacks them in a strip that scrolls when it
 * grows tall. The failure comes first, then the warnings, in the order in which the checks below
 * run. The checks are independent, so several notices can show at once.
 */
import type { ReactNode } from 'react'
import { plural } from '../../../shared/plural'
import type { CompareSession } from '../../store/compare/compare-session'
import { Notice } from '../../ui/notice'

/** Shows why a comparison failed, or what makes it incomplete. */
export function CompareNotices({ session }: { session: CompareSession }) {
  const { a, b, phase, error, result, options } = session
  const notices: ReactNode[] = []
  if (phase === 'error' && error) {
    notices.push(
      <Notice key="error" tone="danger">
        {error}
      </Notice>,
    )
  }
  // The notices are rendered as an array, so each key must be unique among them.
  const warn = (key: string, text: ReactNode) =>
    notices.push(
      <Notice key={key} tone="warning">
        {text}
      </Notice>,
    )
  for (const [letter, side] of Object.entries({ A: a, B: b })) {
    // A side that is not ready yet has no final row count to report. Both sides can be cut off,
    // and then each gives its own notice, keyed A and B.
    if (side.status !== 'ready' || !side.truncated) continue
    warn(
      letter,
      `Side ${letter} stopped at ${side.rowCount.toLocaleString()} rows, so rows past that were not compared. Some added or removed rows may only be missing from the other side's cut-off. Narrow the query to compare everything.`,
    )
  }
  // Held back during a comparison, even when there is a result to show.
  if (result && options.keys.length === 0 && phase !== 'comparing') {
    warn(
      'key',
      'No key chosen, so whole rows are matched. A row that changed shows as one removed and one added. Pick a key to see changes cell by cell.',
    )
  }
  if (result && result.pairedByPosition.length > 0) {
    warn(
      'paired',
      <>
        Columns named <Names>{result.pairedByPosition}</Names> appear more than once, so they are
        paired by position: the first with the first, the second with the second. Alias them in the
        query to match by name.
      </>,
    )
  }
  // One column on either side is enough; the part for a side without such columns is left out.
  if (result && result.onlyLeft.length + result.onlyRight.length > 0) {
    warn(
      'only',
      <>
        Not compared
        {result.onlyLeft.length > 0 && (
          <>
            {' '}
            · only in A: <Names>{result.onlyLeft}</Names>
          </>
        )}
        {result.onlyRight.length > 0 && (
          <>
            {' '}
            · only in B: <Names>{result.onlyRight}</Names>
          </>
        )}
      </>,
    )
  }
  // Counts as none while there is no result.
  const duplicates = result?.summary.duplicates ?? 0
  if (duplicates > 0) {
    warn(
      'duplicates',
      `${duplicates.toLocaleString()} ${plural(duplicates, 'key')} appear more than once on a side. Those rows are listed but not matched. Add a column to the key to tell them apart.`,
    )
  }
  // Without this an empty strip with its border and padding would remain.
  if (notices.length === 0) return null
  return (
    <div className="flex max-h-40 shrink-0 flex-col gap-1.5 overflow-y-auto border-b border-line bg-background p-2">
      {notices}
    </div>
  )
}

function Names({ children }: { children: readonly string[] }) {
  return <span className="font-mono">{children.join(', ')}</span>
}
