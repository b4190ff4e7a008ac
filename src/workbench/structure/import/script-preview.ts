// The beginning of a SQL file, as text that the user reads and that safe mode and the migration check judge.

import { SAMPLE_STATEMENT_LENGTH, SAMPLE_STATEMENTS } from '../../../shared/imports/script-sample'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'

/** Returns the statements as one text. Each ends with a semicolon, so that none swallows the next. */
export function scriptText(preview: ImportPreviewResult): string {
  const statements = (preview.statements ?? []).map((statement) => {
    if (isCut(statement)) return `${statement} …`.replace(/^/gm, '-- ')
    const endsInComment = statement.slice(statement.lastIndexOf('\n') + 1).includes('--')
    return `${statement}${endsInComment ? '\n' : ''};`
  })
  return [...statements, ...(holdsAllStatements(preview) ? [] : ['-- …'])].join('\n\n')
}

export function showsWholeScript(preview: ImportPreviewResult): boolean {
  return holdsAllStatements(preview) && !preview.statements?.some(isCut)
}

function holdsAllStatements({ statements = [], truncated }: ImportPreviewResult): boolean {
  return !truncated && statements.length < SAMPLE_STATEMENTS
}

function isCut(statement: string): boolean {
  return statement.length >= SAMPLE_STATEMENT_LENGTH
}
