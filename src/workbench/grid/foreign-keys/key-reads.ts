// Reads the rows behind foreign keys, without waiting for the user's statements, and keeps each answer for a while.

import type { QueryResult } from '../../../shared/results/query-result'
import { lookUp } from '../../store/tables/look-up'
import type { Session } from '../../store/session/session'
import { useSession } from '../../store/use-session'
import { binaryColumns } from '../../store/tables/binary-columns'
import { operatorSchemas } from '../../store/tables/table-key'
import type { BuiltSql } from '../../store/tables/table-page-sql'
import type { SpecialColumnsOf } from './foreign-key-sql'

const TIMEOUT_MS = 8_000
const FRESH_MS = 20_000

export function keyLookup(query: BuiltSql): Promise<QueryResult> {
  return lookUp(useSession.getState(), query, TIMEOUT_MS)
}

export const specialColumnsNow: SpecialColumnsOf = (table) => {
  const { schema, activeConfig } = useSession.getState()
  return {
    binaryColumns: binaryColumns(schema, activeConfig?.engine, table),
    operatorSchemas: operatorSchemas(schema, table),
  }
}

export interface RecentAnswers<Answer> {
  get(question: string): Answer | undefined
  set(question: string, answer: Answer): void
}

/** Identifies the session and role for which an answer holds: another role may not be allowed to see it. */
export function askerOf({ connectionGen, activeRole }: Session): string {
  return JSON.stringify([connectionGen, activeRole])
}

/**
 * Creates a cache of recent answers. Call the returned function before each read: an answer that arrives after
 * the session or role has changed is not kept.
 */
export function recentAnswers<Answer>(): () => RecentAnswers<Answer> {
  const answers = new Map<string, { at: number; answer: Answer }>()
  let asker = ''
  return () => {
    const now = askerOf(useSession.getState())
    if (asker !== now) answers.clear()
    asker = now
    for (const [question, { at }] of answers) {
      if (Date.now() - at >= FRESH_MS) answers.delete(question)
    }
    return {
      get: (question) => answers.get(question)?.answer,
      set(question, answer) {
        if (asker === now) answers.set(question, { at: Date.now(), answer })
      },
    }
  }
}
