import { Notice } from '../../ui/notice'
import type { UncheckedStatement } from './check-migration'

const MOST_LINES = 8

/** What the check passed over, so that nobody takes its silence for a yes. */
export function UncheckedList({ unchecked }: { unchecked: readonly UncheckedStatement[] }) {
  const lines = [...new Set(unchecked.map(({ statement, reason }) => `${statement} ${reason}`))]
  if (lines.length === 0) return null
  return (
    <Notice>
      {lines.slice(0, MOST_LINES).map((line) => (
        <p key={line}>
          <strong>Not checked:</strong> statement {line}
        </p>
      ))}
      {lines.length > MOST_LINES && <p>And {lines.length - MOST_LINES} more.</p>}
    </Notice>
  )
}
