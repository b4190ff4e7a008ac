// The question about a statement's plan, and what the answer explains and suggests.

import { engineCaps } from '../../../shared/engines/engine-caps'
import { markSecretsForModel } from '../../../shared/redaction/secret-to-fill-in'
import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import type { ShownPlan } from '../../store/plans/read-plan'
import { clipped } from '../../store/ai/clipped'
import { codeBlocks, withoutCodeBlocks } from './code-blocks'
import { describePlan } from './describe-plan'
import { MOST_SQL_SENT } from './fix-sql'

export interface PlanAdvice {
  readonly explanation: string
  readonly indexes: readonly IndexAdvice[]
}

export interface IndexAdvice {
  readonly sql: string // one statement, without a semicolon
  readonly reason: string // may be empty
}

const MOST_INDEXES = 3

export function explainPlanPrompt(
  sql: string,
  plan: ShownPlan,
  columns?: readonly SchemaColumn[],
): string {
  const analyzed = plan.kind === 'steps' && plan.analyzed
  const query = markSecretsForModel(sql, columns)
  return [
    ...['Query:', '```sql', clipped(query, MOST_SQL_SENT), '```', ''],
    `Plan (${analyzed ? 'EXPLAIN ANALYZE, real timings' : 'EXPLAIN only, estimates'}):`,
    describePlan(plan, sql),
  ].join('\n')
}

/** Reads the explanation and the suggested indexes from the answer. Any other statement is left out. */
export function readPlanAdvice(answer: string, engine?: string): PlanAdvice {
  const indexes = new Map<string, IndexAdvice>()
  for (const { lang, code } of codeBlocks(answer)) {
    const advice = lang === 'sql' || lang === '' ? readIndex(code, engine) : undefined
    if (advice && !indexes.has(advice.sql)) indexes.set(advice.sql, advice)
  }
  return {
    explanation: withoutCodeBlocks(answer),
    indexes: [...indexes.values()].slice(0, MOST_INDEXES),
  }
}

function readIndex(code: string, engine: string | undefined): IndexAdvice | undefined {
  const [reasons = ''] = /^(?:[ \t]*--.*\n)*/.exec(code) ?? []
  const [statement, ...others] = splitSqlStatements(code.slice(reasons.length), engine)
  const head = CREATE_INDEX.exec(statement ?? '')
  if (!statement || !head || others.length > 0) return undefined
  const { unique, ifMissing = '' } = head.groups!
  // Builds the index without blocking writes where the engine can do that, whatever the model wrote.
  const aside = engineCaps(engine).concurrentIndexes ? 'CONCURRENTLY ' : ''
  const sql = `CREATE ${unique ? 'UNIQUE ' : ''}INDEX ${aside}${ifMissing}${statement.slice(head[0].length)}`
  const reason = reasons
    .split('\n')
    .map((line) => line.replace(/^\s*--/, '').trim())
    .join(' ')
    .trim()
  return { sql, reason }
}

const CREATE_INDEX =
  /^create\s+(?<unique>unique\s+)?index\s+(?:concurrently\s+)?(?<ifMissing>if\s+not\s+exists\s+)?/i
