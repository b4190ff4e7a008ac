import { Notice } from '../../ui/notice'
import { CascadeWords } from './cascade-words'
import type { UncheckedStatement } from './check-migration'

const MOST_LINES = 8

/** What the check passed over, so that nobody takes its silence for a yes. */
export function UncheckedList({ unchecked }: { unchecked: readonly UncheckedStatement[] }) {
  // Statements of one DO block share its number.
  const lines = new Map(unchecked.map((one) => [JSON.stringify(one), one]))
  if (lines.size === 0) return null
  return (
    <Notice>
      {[...lines].slice(0, MOST_LINES).map(([key, { statement, reason, cascadesFrom }]) => (
        <p key={key}>
          <strong>Not checked:</strong> statement {statement} {reason}{' '}
          {cascadesFrom.length > 0 && (
            <CascadeWords starts={cascadesFrom} isLater={statement > 1} />
          )}
        </p>
      ))}
      {lines.size > MOST_LINES && <p>And {lines.size - MOST_LINES} more.</p>}
    </Notice>
  )
}
