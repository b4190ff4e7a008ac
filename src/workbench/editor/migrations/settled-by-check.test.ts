// Who has accepted the findings of a migration check is not asked again for the same reason, but for any other.

import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import type { SafeModeLevel } from '../../../shared/settings/settings-shape'
import { checkMigration } from './check-migration'
import { KnownTables } from './known-tables'
import { settledByCheck } from './settled-by-check'

// What a case stubs through vi.stubGlobal would otherwise stay in place for the cases after it.
afterEach(() => vi.unstubAllGlobals())

/**
 * Spread first into each row, so that keys written after it win: the row of notes replaces the
 * table that way.
 */
const column = { schema: 'public', table: 'goods', isNullable: true, isPrimaryKey: false }
/**
 * Two schemas have a table notes, so the bare name is ambiguous and its column type counts as
 * unknown. The name goods is known in public alone, which lets the checks rely on its types.
 */
const known = KnownTables.of(
  SchemaInfo.parse({
    schemas: [{ name: 'public' }],
    tables: [
      { schema: 'public', name: 'goods', kind: 'table', rowCountEstimate: 2 },
      { schema: 'public', name: 'notes', kind: 'table', rowCountEstimate: 2 },
      { schema: 'other', name: 'notes', kind: 'table', rowCountEstimate: 2 },
    ],
    columns: [
      { ...column, name: 'price', ordinal: 1, dataType: 'numeric(8,2)' },
      { ...column, name: 'code', ordinal: 2, dataType: 'character varying(10)' },
      { ...column, name: 'weight', ordinal: 3, dataType: 'real' },
      { ...column, table: 'notes', name: 'code', ordinal: 1, dataType: 'character varying(10)' },
    ],
    foreignKeys: [],
    indexes: [],
  }),
)

/**
 * Two statements about one column. Accepting the new type is expected to settle the lost default
 * of price too, whereas the default of code in a later case is still asked about.
 */
const wholePrice =
  'ALTER TABLE goods ALTER price DROP DEFAULT; ALTER TABLE goods ALTER price TYPE int'
/**
 * From varchar(10) to varchar(20) the size grows, 20 >= 10, so mayChangeValues finds no value at
 * risk, and nobody has to accept anything.
 */
const longerCode = 'ALTER TABLE goods ALTER code TYPE varchar(20)'

interface Case {
  readonly sql: string
  readonly isAccepted?: boolean
  readonly level?: SafeModeLevel
  readonly isProduction?: boolean
}

// The last element holds the dangers that the question still names, joined by spaces. An empty
// string means that the question comes without a danger to name, as for production, and undefined
// that none comes at all.
test.each<[string, Case, string | undefined]>([
  ['nobody accepted them', { sql: wholePrice, isAccepted: false }, 'dropDefault newType'],
  ['the new type is accepted', { sql: wholePrice }, undefined],
  [
    'no finding names what else is dropped',
    { sql: `${wholePrice}; ALTER TABLE goods DROP CONSTRAINT positive` },
    'dropConstraint',
  ],
  [
    'the accepted new key is not the constraint that is dropped',
    { sql: 'ALTER TABLE goods ADD PRIMARY KEY (code), DROP CONSTRAINT positive' },
    'dropConstraint',
  ],
  [
    'the default of another column is dropped',
    {
      sql: 'ALTER TABLE goods ALTER code DROP DEFAULT; ALTER TABLE goods ALTER price TYPE int',
    },
    'dropDefault',
  ],
  [
    'the level wants a question before every write',
    { sql: wholePrice, level: 'confirm-writes' },
    '',
  ],
  ['it is production', { sql: wholePrice, isProduction: true }, ''],
  ['a longer text holds the same values', { sql: longerCode, isAccepted: false }, undefined],
  [
    'a view made way for it',
    { sql: `DROP VIEW codes; ${longerCode}`, isAccepted: false },
    'dropOther',
  ],
  [
    'the longer text is cut off by its cast',
    { sql: `${longerCode} USING code::varchar(3)`, isAccepted: false },
    'newType',
  ],
  [
    'with more digits, 5.1 becomes 5.099999904632568',
    { sql: 'ALTER TABLE goods ALTER weight TYPE double precision', isAccepted: false },
    'newType',
  ],
  [
    'the search path chooses between two tables',
    { sql: 'ALTER TABLE notes ALTER code TYPE varchar(20)', isAccepted: false },
    'newType',
  ],
  [
    'another table took the name',
    {
      sql: `ALTER TABLE goods SET SCHEMA old; ALTER TABLE other.goods SET SCHEMA public; ${longerCode}`,
      isAccepted: false,
    },
    'newType',
  ],
  [
    'the column was of a third type meanwhile',
    { sql: `ALTER TABLE goods ALTER code TYPE int; ${longerCode}`, isAccepted: false },
    'newType',
  ],
])('%s', async (_, { sql, isAccepted = true, level, isProduction }, asked) => {
  const { session } = await openSessionStore()
  const { settleDangers } = await import('../../store/safe-mode/settled-dangers')
  await session.getState().connectSaved('a')
  // Spreading undefined adds no key, so a case without a level or a tag keeps the settings as they
  // are. The tag belongs to the connection opened just above.
  await session.getState().changeSettings(() => ({
    ...(level && { safeModeDefault: level }),
    ...(isProduction && { connectionTags: { a: 'prod' } }),
  }))
  const check = checkMigration(sql, { known, minSeverity: 'info', muted: [] })
  const takeBack = settleDangers(sql, settledByCheck(check, isAccepted))

  // Not awaited yet: where a question is open, the promise waits for its answer, and only the
  // cancelling below lets it resolve, to false. Without a question it must give true.
  const answer = session.getState().confirmUserSql(sql, { force: true })
  expect(session.getState().prodGate?.dangers.join(' ')).toBe(asked)
  session.getState().cancelProdGate()
  expect(await answer).toBe(asked === undefined)

  // Once taken back, the settlement must no longer count, so the same text raises the question in
  // each case, even where it passed before. The earlier question is closed by then and cannot be
  // mistaken for this one.
  takeBack()
  void session.getState().confirmUserSql(sql, { force: true })
  expect(session.getState().prodGate).not.toBeNull()
})
