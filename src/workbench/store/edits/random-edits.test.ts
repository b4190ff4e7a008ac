// Makes random edits, deletions and new rows in odd tables while others change them. After each commit, the
// table must be what a careful person gets who looks at each row and types the SQL into a second table of the
// same kind. KETREL_WALKS=200 tries more; the name of a failed test has its seed.

import { expect, test, vi } from 'vitest'
import { numbersFrom } from '../../../../tests/support/numbers-from'
import { openTable, type TableEngine } from '../../../../tests/support/table-server'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { cellToText } from '../tables/cell-to-text'
import { tablePkNames } from '../tables/table-key'
import { pkValuesFromRow, rowKeyOf } from '../tables/row-key-of'

const WALKS = Number(process.env.KETREL_WALKS ?? 1)
const STEPS = process.env.KETREL_WALKS ? 40 : 15

interface OddTable {
  readonly create: readonly string[] // % is the name of the table
  readonly key: string // one column that tells the rows apart, whatever the table itself has for that
  readonly then?: string // when it is filled
  readonly bytes?: readonly string[] // columns whose values are typed as \\x00ff
  readonly columns: Readonly<Record<string, readonly string[]>> // to edit, with values to type
  readonly savesAtOnce?: boolean
  readonly movesRows?: boolean // a row id may come to stand for another row
}

const chains = 'UPDATE % SET up = id - 1 WHERE id IN (2, 3, 5, 6)'
const texts = ['a', 'A', 'a ', 'é', `it's`, '7', 'NULL', '\\x00']
const numbers = ['0', '1', '-5', '007']
const floats = ['0.1', '0.30000000000000004', '1e-7', '16777217', '-0.5']
const id = 'id int PRIMARY KEY'

const tables: Record<TableEngine, Record<string, OddTable>> = {
  postgres: {
    plain: {
      create: [`CREATE TABLE % (${id}, a text, b int)`],
      key: 'id',
      columns: { a: texts, b: numbers },
    },
    floats: {
      create: [`CREATE TABLE % (${id}, a float8, b float4)`],
      key: 'id',
      columns: { a: floats, b: floats },
    },
    'a key of two': {
      create: [
        "CREATE TABLE % (part char(3) DEFAULT 'x', id varchar(9), a numeric(9,2), PRIMARY KEY (part, id))",
      ],
      key: 'id',
      columns: { part: ['y', 'zz'], a: ['1.5', '2.50', '3'] },
    },
    documents: {
      create: [`CREATE TABLE % (${id}, a jsonb, b json, c int[])`],
      key: 'id',
      columns: { a: ['{"a": 1.10}', '[]', '1'], b: ['{"a":  1}', '"x"'], c: ['{1,2}', '{}'] },
    },
    cascade: {
      create: [`CREATE TABLE % (${id}, a text, up int REFERENCES % ON DELETE CASCADE)`],
      key: 'id',
      columns: { a: texts },
      then: chains,
    },
    'set null': {
      create: [`CREATE TABLE % (${id}, a text, up int REFERENCES % ON DELETE SET NULL)`],
      key: 'id',
      columns: { a: texts },
      then: chains,
    },
    'soft delete': {
      create: [
        `CREATE TABLE % (${id}, a text, gone boolean DEFAULT false)`,
        `CREATE FUNCTION soft_%() RETURNS trigger LANGUAGE plpgsql AS
          'BEGIN UPDATE % SET gone = true WHERE id = OLD.id; RETURN NULL; END'`,
        'CREATE TRIGGER soft BEFORE DELETE ON % FOR EACH ROW EXECUTE FUNCTION soft_%()',
      ],
      key: 'id',
      columns: { a: texts },
    },
    'others counted': {
      create: [
        `CREATE TABLE % (${id}, a text, b int DEFAULT 0)`,
        `CREATE FUNCTION count_%() RETURNS trigger LANGUAGE plpgsql AS
          'BEGIN UPDATE % SET b = b + 1; RETURN NULL; END'`,
        'CREATE TRIGGER count AFTER DELETE ON % FOR EACH ROW EXECUTE FUNCTION count_%()',
      ],
      key: 'id',
      columns: { a: texts, b: ['100'] },
    },
    partitions: {
      create: [
        `CREATE TABLE % (${id}, a text, twice int GENERATED ALWAYS AS (id * 2) STORED) PARTITION BY HASH (id)`,
        'CREATE TABLE %_0 PARTITION OF % FOR VALUES WITH (modulus 2, remainder 0)',
        'CREATE TABLE %_1 PARTITION OF % FOR VALUES WITH (modulus 2, remainder 1)',
      ],
      key: 'id',
      columns: { a: texts },
    },
    'times and bytes': {
      create: [`CREATE TABLE % (${id}, a timestamptz, b interval, c bytea)`],
      key: 'id',
      columns: {
        a: ['2026-10-25 02:05+02', '2026-10-25 02:05+01'],
        b: ['1 day', '24:00'],
        c: ['\\x', '\\x00ff'],
      },
    },
  },
  mysql: {
    plain: {
      create: [`CREATE TABLE % (${id}, a varchar(9), b int)`],
      key: 'id',
      columns: { a: texts, b: numbers },
    },
    floats: {
      create: [`CREATE TABLE % (${id}, a double, b float, c float(7,3))`],
      key: 'id',
      columns: { a: floats, b: floats, c: ['0.5', '1.25'] },
    },
    'a key of two': {
      create: [
        "CREATE TABLE % (part char(3) DEFAULT 'x', id varchar(9), a decimal(9,2), PRIMARY KEY (part, id))",
      ],
      key: 'id',
      columns: { part: ['y', 'zz'], a: ['1.5', '2.50', '3'] },
    },
    'a key of bytes': {
      create: [
        `CREATE TABLE % (part binary(2) DEFAULT X'00ff', ${id.replace(' PRIMARY KEY', '')}, a bit(9), b blob, PRIMARY KEY (part, id))`,
      ],
      key: 'id',
      columns: { a: ['5', '\\x0101'], b: ['\\x00', '\\xff'] },
      bytes: ['part', 'a', 'b'],
    },
    cascade: {
      create: [
        `CREATE TABLE % (${id}, a text, up int, FOREIGN KEY (up) REFERENCES % (id) ON DELETE CASCADE)`,
      ],
      key: 'id',
      columns: { a: texts },
      then: chains,
    },
    'set null': {
      create: [
        `CREATE TABLE % (${id}, a text, up int, FOREIGN KEY (up) REFERENCES % (id) ON DELETE SET NULL)`,
      ],
      key: 'id',
      columns: { a: texts },
      then: chains,
    },
    MyISAM: {
      create: [`CREATE TABLE % (${id}, a varchar(9), b int) ENGINE = MyISAM`],
      key: 'id',
      columns: { a: texts, b: numbers },
      savesAtOnce: true,
    },
    members: {
      create: [`CREATE TABLE % (${id}, a enum('small','Large','3'), b set('x','y'), c year)`],
      key: 'id',
      columns: { a: ['small', 'large', '3'], b: ['x', 'x,y', ''], c: ['1999', '2026'] },
    },
    'counted changes': {
      create: [
        `CREATE TABLE % (${id}, a text, b int DEFAULT 0)`,
        'CREATE TRIGGER count_% BEFORE UPDATE ON % FOR EACH ROW SET NEW.b = OLD.b + 1',
      ],
      key: 'id',
      columns: { a: texts },
    },
    times: {
      create: [`CREATE TABLE % (${id}, a timestamp(3) NULL, b datetime, c time)`],
      key: 'id',
      columns: {
        a: ['2026-1-2 3:04', '2026-01-02 03:04:00.001'],
        b: ['2026-01-02'],
        c: ['-100:00', '1:2'],
      },
    },
  },
  sqlite: {
    plain: {
      create: [`CREATE TABLE % (${id}, a text, b int)`],
      key: 'id',
      columns: { a: texts, b: numbers },
    },
    floats: {
      create: [`CREATE TABLE % (${id}, a real, b numeric)`],
      key: 'id',
      columns: { a: floats, b: floats },
    },
    'no key': {
      create: ['CREATE TABLE % (id int, a text, b int)'],
      key: 'id',
      columns: { a: texts, b: numbers },
      movesRows: true,
    },
    'row ids used again': {
      create: ['CREATE TABLE % (id int, a text COLLATE NOCASE, b real)'],
      key: 'id',
      columns: { a: texts, b: floats },
      movesRows: true,
    },
    'no row id': {
      create: [
        "CREATE TABLE % (part text DEFAULT 'x', id int, a text, PRIMARY KEY (part, id)) WITHOUT ROWID",
      ],
      key: 'id',
      columns: { part: ['y', 'X'], a: texts },
    },
    cascade: {
      create: [`CREATE TABLE % (${id}, a text, up int REFERENCES % ON DELETE CASCADE)`],
      key: 'id',
      columns: { a: texts },
      then: chains,
    },
    'set null': {
      create: [`CREATE TABLE % (${id}, a text, up int REFERENCES % ON DELETE SET NULL)`],
      key: 'id',
      columns: { a: texts },
      then: chains,
    },
    'soft delete': {
      create: [
        `CREATE TABLE % (${id}, a text, gone int DEFAULT 0)`,
        `CREATE TRIGGER soft_% BEFORE DELETE ON %
          BEGIN UPDATE % SET gone = 1 WHERE id = OLD.id; SELECT RAISE(IGNORE); END`,
      ],
      key: 'id',
      columns: { a: texts },
    },
    'others counted': {
      create: [
        `CREATE TABLE % (${id}, a text, b int DEFAULT 0)`,
        'CREATE TRIGGER count_% AFTER DELETE ON % BEGIN UPDATE % SET b = b + 1; END',
      ],
      key: 'id',
      columns: { a: texts, b: ['100'] },
    },
    'no types': {
      create: ['CREATE TABLE % (id INTEGER PRIMARY KEY, a, b)'],
      key: 'id',
      columns: { a: ['x', ''], b: ['y'] },
    },
  },
}

const walks = (Object.keys(tables) as TableEngine[]).flatMap((engine) =>
  Object.keys(tables[engine]).flatMap((name) =>
    Array.from({ length: WALKS }, (_, seed) => [engine, name, seed + 1] as const),
  ),
)

type Values = Record<string, string | null>

/** What the user has staged for a row, and what the row held then. */
interface Staged {
  readonly key: string
  old: Values
  readonly set: Values
  isDeleted: boolean
  readonly insisted: Set<string> // columns whose change the user has seen, and deletes the row all the same
}

test.each(walks)('%s, %s, walk %i', async (engine, name, seed) => {
  const odd = tables[engine][name]!
  const random = numbersFrom(seed)
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!
  const filled = [1, 2, 3, 4, 5, 6].map((n) => insertSql('%', { [odd.key]: String(n) }))
  const of = (table: string) =>
    [...odd.create, ...filled, ...(odd.then ? [odd.then] : [])].map((sql) =>
      sql.replaceAll('%', table),
    )
  const { server, store, tab, loaded, column } = await openTable(engine, [
    ...of('t'),
    ...of('twin'),
  ])
  const names = (await loaded()).columns.map((at) => at.name).filter((at) => at !== 'rowid')
  const log: string[] = []

  const read = async (table: string) => {
    const cells = names.map((at) => textOf(engine, at, odd)).join(', ')
    const list = { postgres: 'json_build_array', mysql: 'json_array', sqlite: 'json_array' }[engine]
    const type = engine === 'postgres' ? '::text' : ''
    const rows = await server.elsewhere(`SELECT ${list}(${cells})${type} FROM ${table}`)
    const records = rows.map((row) => {
      const values = (typeof row === 'string' ? JSON.parse(row) : row) as (string | null)[]
      return Object.fromEntries(names.map((at, n) => [at, values[n]!])) as Values
    })
    return new Map(records.map((row) => [String(row[odd.key]), row]))
  }
  const sorted = (rows: ReadonlyMap<string, Values>) =>
    [...rows.values()].map((row) => JSON.stringify(row)).sort()
  const both = async (sql: string) => {
    log.push(sql)
    for (const table of ['t', 'twin']) await server.elsewhere(sql.replaceAll('%', table))
  }

  let shown = new Map<string, Values>()
  const refresh = async () => {
    store().refreshTable()
    await loaded()
    shown = await read('t')
  }
  const staged = new Map<string, Staged>()
  const inserted: Values[] = []
  let nextKey = 100

  /** The edits that a careful person would not simply send, because their row has changed. */
  const stale = (now: ReadonlyMap<string, Values>) =>
    [...staged.values()].filter(({ key, old, set, isDeleted, insisted }) => {
      const row = now.get(key)
      if (!row) return !isDeleted
      const compared = Object.keys(isDeleted || odd.movesRows ? old : set)
      return compared.some((at) => !isKey(at) && !insisted.has(at) && row[at] !== old[at])
    })
  const isKey = (at: string) => at === odd.key || at === 'part'

  const type = async (what: readonly Staged[], rows: readonly Values[]) => {
    const deleted = what.filter(({ isDeleted }) => isDeleted)
    const changed = what.filter(({ isDeleted }) => !isDeleted)
    const sql = [
      ...deleted.map(({ key }) => `DELETE FROM twin WHERE ${odd.key} = '${key}'`),
      ...changed.map(({ key, set }) => updateSql(engine, 'twin', odd, key, set)),
      ...rows.map((row) => insertSql('twin', row)),
    ]
    for (const statement of sql) await server.elsewhere(statement)
  }

  async function commit() {
    for (let round = 0; round < 4; round++) {
      const before = await read('t')
      const missed = stale(before)
      log.push(`commit ${JSON.stringify([...staged.values()])} + ${inserted.length}`)
      await store()
        .commitPendingEdits()
        .catch(() => {})
      await loaded()
      const { editConflicts: review, pendingEditsErrors: errors } = store()
      if (!review) {
        expect([...errors.values()], log.join('\n')).toEqual([])
        expect(missed, `overwritten unseen\n${log.join('\n')}`).toEqual([])
        await type([...staged.values()], inserted)
        staged.clear()
        inserted.length = 0
        await refresh()
        expect(sorted(shown), log.join('\n')).toEqual(sorted(await read('twin')))
        expect(store().pendingEditsByTab.size).toBe(0)
        return
      }
      if (odd.savesAtOnce) {
        const done = [...staged.values()].filter((change) => !missed.includes(change))
        await type(done, inserted)
        for (const { key } of done) staged.delete(key)
        inserted.length = 0
      } else {
        expect(sorted(await read('t')), log.join('\n')).toEqual(sorted(before))
      }
      if (!odd.movesRows) {
        const named = review.items.map(({ pkValues }) => pkValues[odd.key]).sort()
        expect(named, `made up\n${log.join('\n')}`).toEqual(missed.map(({ key }) => key).sort())
      }
      for (const item of review.items) {
        const key = keyOf.get(rowKeyOf(item.pkValues))!
        const change = staged.get(key)!
        const now = before.get(key)
        const isMine =
          item.kind === 'changed' &&
          !odd.movesRows &&
          !isGone({ ...change, old: now! }) &&
          random() < 0.5
        log.push(`${isMine ? 'mine' : 'theirs'} ${key}`)
        store().resolveEditConflict(item.id, isMine ? 'mine' : 'theirs')
        if (isMine && change.isDeleted) {
          for (const at of names) if (now![at] !== change.old[at]) change.insisted.add(at)
        }
        if (isMine) change.old = now!
        else staged.delete(key)
      }
      await loaded()
    }
    throw new Error(`the same question again and again\n${log.join('\n')}`)
  }

  const keyOf = new Map<string, string>() // by the key that the store has for a row
  /** A loaded row that is no longer, or not yet, taken for another one. */
  const chooseRow = () => {
    const { rows, columns } = tab().queryResult!
    const rowIndex = Math.floor(random() * rows.length)
    const row = rows[rowIndex]
    if (!row) return undefined
    const key = cellToText(row[column(odd.key)])!
    const rowKey = rowKeyOf(
      pkValuesFromRow(columns, row, tablePkNames(store().schema, server.schema, 't'))!,
    )
    const isTaken = staged.has(keyOf.get(rowKey) ?? '') && keyOf.get(rowKey) !== key
    const isOther = staged.has(key) && keyOf.get(rowKey) !== key
    const before = shown.get(key)
    if (isTaken || isOther || !before) return undefined
    keyOf.set(rowKey, key)
    const change = staged.get(key) ?? {
      key,
      old: before,
      set: {},
      isDeleted: false,
      insisted: new Set<string>(),
    }
    return { rowIndex, rowKey, key, change }
  }

  try {
    await refresh()
    for (let step = 0; step < STEPS; step++) {
      const at = random()
      const chosen = chooseRow()
      const someKey = () => String(random() < 0.8 ? 1 + Math.floor(random() * 6) : nextKey - 1)
      if (at < 0.4 && chosen && !chosen.change.isDeleted) {
        const { key, change, rowIndex, rowKey } = chosen
        const name = pick(Object.keys(odd.columns))
        const value = random() < 0.1 && !isKey(name) ? null : pick(odd.columns[name]!)
        log.push(`edit ${key} ${name} = ${value}`)
        store().updateCell(rowIndex, column(name), value)
        const isStaged = (store().pendingEditsByTab.get(tab().id) ?? []).some(
          (edit) =>
            edit.kind === 'update' &&
            edit.rowKey === rowKey &&
            edit.column === name &&
            edit.newValue === value,
        )
        if (!(name in change.set) && !odd.movesRows)
          change.old = { ...change.old, [name]: shown.get(key)![name]! }
        if (isStaged) change.set[name] = value
        else delete change.set[name]
        if (Object.keys(change.set).length > 0) staged.set(key, change)
        else staged.delete(key)
      } else if (at < 0.5 && chosen && !staged.has(chosen.key) && !isGone(chosen.change)) {
        log.push(`delete ${chosen.key}`)
        store().deleteRow(chosen.rowIndex)
        staged.set(chosen.key, { ...chosen.change, isDeleted: true })
      } else if (at < 0.55) {
        const row = { [odd.key]: String(nextKey++) }
        log.push(`insert ${row[odd.key]}`)
        store().insertRows([row])
        inserted.push(row)
      } else if (at < 0.75) {
        const name = pick(Object.keys(odd.columns).filter((column) => !isKey(column)))
        const key = someKey()
        await both(updateSql(engine, '%', odd, key, { [name]: pick(odd.columns[name]!) }))
      } else if (at < 0.8) {
        await both(`DELETE FROM % WHERE ${odd.key} = '${someKey()}'`)
      } else if (at < 0.83) {
        await both(insertSql('%', { [odd.key]: String(nextKey++) }))
      } else if (at < 0.86 && odd.movesRows) {
        await server.elsewhere('VACUUM')
        log.push('VACUUM')
      } else if (staged.size + inserted.length > 0) {
        await commit()
      }
    }
    if (staged.size + inserted.length > 0) await commit()
  } finally {
    await server.close()
    vi.unstubAllGlobals()
  }
})

/** Whether the row is already marked as gone. A trigger that only marks rows would change nothing a second time. */
const isGone = ({ old }: Staged) => ['true', '1'].includes(old.gone ?? '')

function textOf(engine: TableEngine, name: string, { bytes }: OddTable): string {
  if (bytes?.includes(name)) return `hex(${name})`
  return dialectFor(engine).textCast(name)
}

function insertSql(table: string, row: Values): string {
  const values = Object.values(row).map((value) => `'${value}'`)
  return `INSERT INTO ${table} (${Object.keys(row).join(', ')}) VALUES (${values.join(', ')})`
}

function updateSql(
  engine: TableEngine,
  table: string,
  { key: keyName, bytes }: OddTable,
  key: string,
  set: Values,
) {
  const written = (name: string, value: string | null) => {
    if (value === null) return 'NULL'
    if (bytes?.includes(name)) return value.startsWith('\\x') ? `X'${value.slice(2)}'` : value
    const text = value.replaceAll("'", "''")
    return engine === 'mysql' ? `'${text.replaceAll('\\', '\\\\')}'` : `'${text}'`
  }
  const changes = Object.entries(set).map(([name, value]) => `${name} = ${written(name, value)}`)
  return `UPDATE ${table} SET ${changes.join(', ')} WHERE ${keyName} = '${key}'`
}
