// Why can a statement not be run here at all? It is refused with this sentence before it is sent, and so is the whole
// script that holds it.

import { splitSqlStatementRanges } from './split-statements'
import { codeStart } from './sql-reading'

export interface ScriptRefusal {
  readonly message: string
  readonly start: number // of the line with which the statement begins, within the script
  readonly end: number
}

/** Finds the first statement of a script that cannot be run. `linesAbove` stand before the script. */
export function scriptRefusal(
  script: string,
  engine?: string | null,
  linesAbove = 0,
): ScriptRefusal | undefined {
  if (!/\\|\bstd(?:in|out)\b/i.test(script)) return undefined // long scripts need not be split once more
  for (const { text, start } of splitSqlStatementRanges(script, engine)) {
    const reason = unsupportedStatementReason(text)
    if (reason === null) continue
    const at = start + codeStart(text, engine)
    const line = linesAbove + script.slice(0, at).split('\n').length
    const code = /^.{0,80}/.exec(script.slice(at))![0].trimEnd()
    return {
      message: `Nothing ran, because of line ${line} (${code}): ${reason}`,
      start: at,
      end: at + code.length,
    }
  }
  return undefined
}

export function unsupportedStatementReason(statement: string): string | null {
  const code = statement.slice(codeStart(statement))
  if (code.startsWith('\\')) {
    return 'psql meta-commands (\\d, \\copy, …) are not SQL — Ketrel runs SQL only'
  }
  if (/^copy\b[\s\S]*\bfrom\s+stdin\b/i.test(code)) {
    return 'COPY … FROM STDIN needs a client data stream — use “Restore database…” for a dump, and Import or INSERT for other rows'
  }
  if (/^copy\b[\s\S]*\bto\s+stdout\b/i.test(code)) {
    return 'COPY … TO STDOUT needs a client data stream — run the SELECT and use Export instead'
  }
  return null
}
