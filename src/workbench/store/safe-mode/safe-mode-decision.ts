// May a text run at once, must the user confirm it first, or is it refused? The connection's level decides,
// and its tag: on production whatever destroys asks, at every level.

import { engineCaps } from '../../../shared/engines/engine-caps'
import type { SchemaRoutine } from '../../../shared/schema/schema-info'
import type { SafeModeLevel } from '../../../shared/settings/settings-shape'
import { dangersOfSql } from '../../../shared/sql/dangers-of-sql'
import { looksDestructiveSql } from '../../../shared/sql/looks-destructive-sql'
import { looksLikeWriteSql } from '../../../shared/sql/looks-like-write-sql'
import { sqlReadOnlyEscapeReason } from '../../../shared/sql/read-only-escape-reason'
import { MARIADB_BLOCK, skeletonKeyword, skeletonsToJudge } from '../../../shared/sql/sql-skeleton'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { hasSideEffectCall, hasUnknownCall } from '../../../shared/sql/function-calls'

export type SafeModeDecision =
  | { readonly kind: 'run' }
  | {
      readonly kind: 'confirm'
      readonly reason: 'prod' | 'safe-mode'
      readonly level: SafeModeLevel
    }
  | { readonly kind: 'refuse'; readonly message: string }

export interface SafeModeQuestion {
  readonly sql: string
  readonly engine?: string | null | undefined
  readonly level: SafeModeLevel
  readonly prodTagged: boolean
  readonly force: boolean // a write, whatever the text says
  readonly isReadOnly?: boolean | undefined // the connection refuses changes by itself
  readonly isSettled?: boolean // no danger of the text is left to ask about
  readonly routines?: readonly SchemaRoutine[] | undefined // of the database, as far as they are known
}

export const SAFE_MODE_READ_ONLY_MESSAGE =
  'Safe mode is set to read-only for this connection, so statements that write are refused. ' +
  'Change it in the connection’s settings.'

export function safeModeDecision(question: SafeModeQuestion): SafeModeDecision {
  const { sql, engine, level, prodTagged, isReadOnly = false } = question
  const force = question.force && !isReadOnly
  const statements = splitSqlStatements(sql, engine)
  const writes = () => force || statements.some((statement) => statementWrites(statement, engine))
  const speaksSql = engineCaps(engine).sql // the commands of other engines are judged by their own screens
  // What a read-only connection refuses anyway needs no question. It can't see into procedures.
  const mayDestroy = (statement: string) =>
    !isReadOnly || skeletonsToJudge(statement, engine).some((skeleton) => CALLS.test(skeleton))
  const destroys = (statement: string) =>
    speaksSql && looksDestructiveSql(statement, engine) && mayDestroy(statement)
  // A DELETE that chooses its rows is as dangerous as an UPDATE that does.
  const isDangerous = (statement: string) =>
    destroys(statement) && dangersOfSql(statement, engine).some((danger) => danger !== 'delete')

  if (level === 'read-only') {
    if (writes()) return { kind: 'refuse', message: SAFE_MODE_READ_ONLY_MESSAGE }
    const escape = statements
      .map((statement) => sqlReadOnlyEscapeReason(engine ?? 'postgres', statement))
      .find((reason) => reason !== null)
    if (escape) {
      const message = `Safe mode is read-only for this connection, so ${escape} is refused.`
      return { kind: 'refuse', message }
    }
    const mayWrite = question.routines?.filter(({ isVolatile }) => isVolatile !== false)
    const own = new Set(mayWrite?.map(({ name }) => name.toLowerCase()))
    const asks = statements.some((statement) => hasUnknownCall(statement, engine, own))
    return asks ? { kind: 'confirm', reason: 'safe-mode', level } : { kind: 'run' }
  }
  if (prodTagged && (force || statements.some(destroys)))
    return { kind: 'confirm', reason: 'prod', level }
  const asks =
    (level === 'confirm-all' && (force || statements.length > 0)) ||
    (level === 'confirm-writes' && writes()) ||
    (level === 'confirm-dangerous' && !question.isSettled && statements.some(isDangerous))
  return asks ? { kind: 'confirm', reason: 'safe-mode', level } : { kind: 'run' }
}

const CALLS = /\b(?:call|execute)\b/ // also within a block, or behind settings for one statement

export function statementWrites(sql: string, engine?: string | null): boolean {
  const changesData = !isSessionStatement(sql, engine) && looksLikeWriteSql(sql, engine)
  return changesData || hasSideEffectCall(sql, engine)
}

// The first words of statements that change the session or its transaction, but no data.
const SESSION_HEADS = new Set(
  (
    'set reset begin start commit end rollback abort savepoint release listen unlisten discard ' +
    'deallocate fetch move close use'
  ).split(' '),
)

function isSessionStatement(sql: string, engine?: string | null): boolean {
  return skeletonsToJudge(sql, engine).every(
    (skeleton) =>
      (engine === 'sqlite' && SESSION_PRAGMA.test(skeleton)) ||
      (SESSION_HEADS.has(skeletonKeyword(skeleton)) &&
        !MARIADB_BLOCK.test(skeleton) &&
        !SETS_MORE.test(skeleton)),
  )
}

/** What SQLite sets for the connection alone, and stores nowhere. */
const SESSION_PRAGMA = new RegExp(
  `^pragma (?:\\w+ ?\\. ?)?(?:${[
    'foreign_keys|defer_foreign_keys|recursive_triggers|case_sensitive_like|reverse_unordered_selects',
    'automatic_index|busy_timeout|cache_size|cache_spill|mmap_size|temp_store|threads|analysis_limit',
  ].join('|')}) ?[=(]`,
)

/** These change an account or the server, and not the session; or ClickHouse runs another statement with them. */
const SETS_MORE =
  / parallel with |^set (?:password|default role)\b|^set\b.*(?:\b(?:global|persist|persist_only) |@@(?:global|persist|persist_only) ?\.)/
