// What the linter says about one place in a migration. Places are counted in the whole text.

import type { TextEdit } from '../../base/text-edits'
import type { LintRule, LintRuleId } from './lint-rules'
import type { Place } from './parse-ddl'

export interface LintFinding extends Place {
  readonly rule: LintRule
  readonly statement: number // as people count them, from 1
  readonly message: string // what happens, and what to do instead
  readonly fix?: LintFix | undefined
}

/** Offered only where the changed script is certain to do the same without the harm. */
export interface LintFix {
  readonly label: string
  readonly edits: readonly TextEdit[]
}

/** What a rule reports, with places counted from the start of its statement. */
export interface Found {
  readonly id: LintRuleId
  readonly message: string
  readonly place?: Place | undefined // absent: the first words of the statement
  readonly fix?: LintFix | undefined
}

export function insertion(at: number, text: string): TextEdit {
  return { start: at, end: at, text }
}

export function withFix(sql: string, { edits }: LintFix): string {
  let fixed = sql
  for (const { start, end, text } of edits.toReversed()) {
    fixed = fixed.slice(0, start) + text + fixed.slice(end)
  }
  return fixed
}
