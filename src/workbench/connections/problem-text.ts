// A connection problem as text, for a message to whoever runs the server.

import type {
  ConnectDiagnosisSchema,
  ConnectStageSchema,
} from '../../shared/connections/connect-test'
import { formatDuration } from '../base/format-duration'

export function problemText(
  { title, detail, fixes, raw }: ConnectDiagnosisSchema,
  stages: readonly ConnectStageSchema[] = [],
): string {
  const paragraphs = [
    `${title}\n${detail}`,
    fixes.map((fix) => `- ${fix}`).join('\n'),
    stages.map(stageLine).join('\n'),
    raw,
  ]
  return paragraphs.filter(Boolean).join('\n\n')
}

const WORDS = { ok: 'ok', failed: 'failed', skipped: 'not tried' }

function stageLine({ label, status, ms, note }: ConnectStageSchema): string {
  const time = ms === undefined ? '' : `, ${formatDuration(ms)}`
  return `${label}: ${WORDS[status]}${time}${note ? ` (${note})` : ''}`
}
