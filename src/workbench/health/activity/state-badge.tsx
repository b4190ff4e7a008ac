import { Badge, type BadgeTone } from '../../ui/badge'

const TONES: Readonly<Record<string, BadgeTone>> = {
  'idle in transaction': 'warn',
  'idle in transaction (aborted)': 'danger',
}

/** What a session does. Only what may hold up others is coloured. */
export function StateBadge({ state }: { state: string | null }) {
  if (state === null) return '—'
  if (state === 'idle') return <span className="text-fg-2">idle</span>
  return (
    <Badge tone={TONES[state]} title={state}>
      {state.replace('idle in transaction', 'idle in txn')}
    </Badge>
  )
}
