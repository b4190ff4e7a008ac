// What does a script of SQLite do to the rows that refer to a table which it drops? SQLite first deletes the rows
// of the table, and every row that refers to them goes along or is changed, also where the script only builds the
// table anew.

import { SQLITE } from '../../../shared/engines/sql-dialect'
import { codeStart } from '../../../shared/sql/sql-reading'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { run } from '../tables/run-catalog-query'

export interface LostReferences {
  readonly table: string
  readonly parent: string // the table that is dropped
  readonly rows: number
  readonly fate: 'deleted' | 'changed' | 'refused' // with them the whole drop
}

/** Empty where no row is at stake, or foreign keys are off. */
export async function findLostReferences(dropped: readonly string[]): Promise<LostReferences[]> {
  if (dropped.length === 0) return []
  const isDropped = (name: unknown) => dropped.includes(String(name).toLowerCase())
  const found: LostReferences[] = []
  for (const [table, parent, action, names] of await run(REFERENCES)) {
    if (!isDropped(parent) || isDropped(table)) continue
    const columns = JSON.parse(String(names)) as string[]
    const refers = columns.map((name) => `${SQLITE.quoteIdent(name)} IS NOT NULL`).join(' AND ')
    const count = `SELECT count(*) FROM ${SQLITE.qualify('main', String(table))} WHERE ${refers}`
    const rows = Number((await run(count))[0]?.[0])
    const fate = fates[String(action)] ?? 'refused'
    if (rows > 0) found.push({ table: String(table), parent: String(parent), rows, fate })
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
const DROP = new RegExp(
  String.raw`drop\s+table\s+(?:if\s+exists\s+)?(?:${NAME}\s*\.\s*)?(${NAME})`,
  'iy',
)
const TURNS_KEYS_OFF = /pragma\s+(?:main\s*\.\s*)?foreign_keys\s*[=(]\s*'?(?:0|off|no|false)\b/iy
const BEGINS = /(?:begin|savepoint)\b/iy

/** The tables that a script drops while foreign keys hold, in small letters. */
export function droppedTables(sql: string, { isInTransaction }: { isInTransaction: boolean }) {
  const dropped: string[] = []
  let canTurnOff = !isInTransaction
  for (const statement of splitSqlStatements(sql, 'sqlite')) {
    const start = codeStart(statement, 'sqlite')
    const matchAt = (pattern: RegExp) => {
      pattern.lastIndex = start
      return pattern.exec(statement)
    }
    if (canTurnOff && matchAt(TURNS_KEYS_OFF)) break
    if (matchAt(BEGINS)) canTurnOff = false
    const name = matchAt(DROP)?.[1]
    if (name)
      dropped.push(
        name
          .replace(/^["`[](.*)["`\]]$/s, '$1')
          .replaceAll('""', '"')
          .toLowerCase(),
      )
  }
  return dropped
}
