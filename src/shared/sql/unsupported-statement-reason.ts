// Why can a statement not be run here at all? It is refused with this sentence before it is sent.

import { codeStart } from './sql-reading'

export function unsupportedStatementReason(statement: string): string | null {
  const code = statement.slice(codeStart(statement))
  if (code.startsWith('\\')) {
    return 'psql meta-commands (\\d, \\copy, …) are not SQL — Ketrel runs SQL only'
  }
  if (/^copy\b[\s\S]*\bfrom\s+stdin\b/i.test(code)) {
    return 'COPY … FROM STDIN needs a client data stream — use Import or INSERT instead'
  }
  if (/^copy\b[\s\S]*\bto\s+stdout\b/i.test(code)) {
    return 'COPY … TO STDOUT needs a client data stream — run the SELECT and use Export instead'
  }
  return null
}
