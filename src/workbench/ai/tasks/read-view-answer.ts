// Finds the view that a model proposes in its answer, which should be one JSON object and often has words
// around it. A view that does not fit the table is refused with the reason.

import { isRecord } from '../../../shared/is-record'
import { sqlSkeleton } from '../../../shared/sql/sql-skeleton'
import type { TableView, ViewColumn } from '../../store/session/agent-card'
import { codeBlocks } from './code-blocks'
import { validateTableView } from '../../store/ai/views/table-view-check'

export type ViewAnswer = { readonly explanation: string } & (
  | { readonly kind: 'none' }
  | { readonly kind: 'view'; readonly view: TableView }
  | { readonly kind: 'where'; readonly where: string }
)

export function readViewAnswer(
  answer: string,
  columns: readonly ViewColumn[],
  engine?: string,
): ViewAnswer {
  const none = (explanation: string): ViewAnswer => ({ kind: 'none', explanation })
  const sent = jsonObject(answer)
  if (!sent) return none('The assistant did not return a usable answer.')
  const explanation = textOf(sent.explanation)
  const where = textOf(sent.where)
  const hasFilters = Array.isArray(sent.filters) && sent.filters.length > 0
  if (where && !hasFilters) {
    return isCondition(where, engine)
      ? { kind: 'where', where, explanation }
      : none(explanation || 'That request could not be turned into a view.')
  }
  const checked = validateTableView(sent, columns)
  if (!checked.ok) return none(`${explanation} (${checked.error})`.trim())
  return Object.keys(checked.view).length === 0
    ? none(explanation || 'Nothing to change in the view.')
    : { kind: 'view', view: checked.view, explanation }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

/** The first object that can be read: in the first code block, or else whatever stands around it. */
export function jsonObject(answer: string): Record<string, unknown> | undefined {
  const [block] = codeBlocks(answer)
  return (block && objectIn(block.code)) ?? objectIn(answer)
}

function objectIn(text: string): Record<string, unknown> | undefined {
  const read = text.slice(0, MOST_READ)
  let start = -1
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    start = read.indexOf('{', start + 1)
    if (start < 0) break
    const end = endOfObject(read, start)
    const value = end === undefined ? undefined : parsed(read.slice(start, end))
    if (isRecord(value)) return value
  }
  return undefined
}

// Limits the work on a long answer, since each try may read to its end. A view takes only a few lines.
const MOST_READ = 50_000 // characters
const MOST_TRIES = 50

function endOfObject(text: string, start: number): number | undefined {
  let depth = 0
  // Skips strings as a whole, since braces in them do not count.
  for (const { 0: token, index } of text.slice(start).matchAll(/"(?:[^"\\]|\\[^])*"|[{}]/g)) {
    if (token === '{') depth++
    else if (token === '}' && --depth === 0) return start + index + 1
  }
  return undefined
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}

const MOST_CHARS = 1_000

/** Whether the text is nothing but a condition. A person reads it before it runs, so it must not hide anything else. */
export function isCondition(where: string, engine?: string): boolean {
  if (where.length > MOST_CHARS || /;|--|\/\*|\$\$/.test(where)) return false
  const code = sqlSkeleton(where, engine).replace(/`[^`]*`/g, '')
  return !STATEMENT_WORDS.test(code)
}

const STATEMENT_WORDS =
  /\b(?:select|insert|update|delete|drop|alter|truncate|create|grant|revoke|copy|call|execute|do|pg_sleep|pg_read_file|lo_import|set)\b/
