// What does a script of SQLite do to the rows that refer to a table which it drops or empties? SQLite deletes the rows
// of the table one by one, and every row that refers to them goes along or is changed, also where the script only builds
// the table anew.

import { SQLITE } from '../../../shared/engines/sql-dialect'
import { codeStart } from '../../../shared/sql/sql-reading'
import { sqlSkeleton } from '../../../shared/sql/sql-skeleton'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { run } from '../../base/run-catalog-query'
import type { LostReferences } from '../session/prod-gate'

/** The tables that lose all their rows, in small letters. */
export interface ClearedTables {
  readonly dropped: readonly string[]
  readonly emptied: readonly string[]
}

/** Empty where no row is at stake, or foreign keys are off. */
export async function findLostReferences({
  dropped,
  emptied,
}: ClearedTables): Promise<LostReferences[]> {
  const isIn = (names: readonly string[], name: unknown) =>
    names.includes(String(name).toLowerCase())
  const isCleared = (name: unknown) => isIn(dropped, name) || isIn(emptied, name)
  const found: LostReferences[] = []
  for (const [table, parent, action, names] of await run(REFERENCES)) {
    if (!isCleared(parent) || isCleared(table)) continue
    const columns = JSON.parse(String(names)) as string[]
    const refers = columns.map((name) => `${SQLITE.quoteIdent(name)} IS NOT NULL`).join(' AND ')
    const count = `SELECT count(*) FROM ${SQLITE.qualify('main', String(table))} WHERE ${refers}`
    const rows = Number((await run(count))[0]?.[0])
    const fate = fates[String(action)] ?? 'refused'
    const isParentKept = !isIn(dropped, parent)
    if (rows > 0)
      found.push({ table: String(table), parent: String(parent), isParentKept, rows, fate })
  }
  return found
}

const REFERENCES = `
  SELECT t.name, k."table", k.on_delete, json_group_array(k."from")
  FROM pragma_foreign_keys AS setting, sqlite_schema AS t, pragma_foreign_key_list(t.name) AS k
  WHERE setting.foreign_keys = 1 AND t.type = 'table'
  GROUP BY t.name, k.id`

const fates: Readonly<Record<string, LostReferences['fate']>> = {
  CASCADE: 'deleted',
  'SET NULL': 'changed',
  'SET DEFAULT': 'changed',
}

const NAME = String.raw`(?:"(?:[^"]|"")+"|\x60[^\x60]+\x60|\[[^\]]+\]|[^\s.;"\x60[]+)`
const CLEARS = new RegExp(
  String.raw`(?:drop\s+table\s+(?:if\s+exists\s+)?|(delete)\s+from\s+)(?:${NAME}\s*\.\s*)?(${NAME})`,
  'iy',
)
const TURNS_KEYS_OFF = /pragma\s+(?:main\s*\.\s*)?foreign_keys\s*[=(]\s*'?(?:0|off|no|false)\b/iy
const BEGINS = /(?:begin|savepoint)\b/iy

/** The tables that a script drops, or empties by a DELETE without a condition, while foreign keys hold. */
export function clearedTables(
  sql: string,
  { isInTransaction }: { isInTransaction: boolean },
): ClearedTables {
  const dropped: string[] = []
  const emptied: string[] = []
  let canTurnOff = !isInTransaction
  for (const statement of splitSqlStatements(sql, 'sqlite')) {
    const start = codeStart(statement, 'sqlite')
    const matchAt = (pattern: RegExp) => {
      pattern.lastIndex = start
      return pattern.exec(statement)
    }
    if (canTurnOff && matchAt(TURNS_KEYS_OFF)) break
    if (matchAt(BEGINS)) canTurnOff = false
    const [, isDelete, written] = matchAt(CLEARS) ?? []
    if (!written || (isDelete && /\bwhere\b/.test(sqlSkeleton(statement, 'sqlite')))) continue
    const name = written.replace(/^["`[](.*)["`\]]$/s, '$1').replaceAll('""', '"')
    const cleared = isDelete ? emptied : dropped
    cleared.push(name.toLowerCase())
  }
  return { dropped, emptied }
}
