/*
 * Checks that dates are rewritten year first, and that a PostgreSQL server reads the same texts as
 * the same days. The first two tests need no server. The last one creates a database for each
 * DateStyle, sets the style and then compares day counts.
 */
import { expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { dateOrderOf, holdsDates, withIsoDates } from './iso-dates'

test.each([
  ['04.03.2024', '2024-03-04'],
  ['4.3.24 10:26:31.5+02', '2024-03-04 10:26:31.5+02'],
  ['[31.12.1999,1.1.70)', '[1999-12-31,1970-01-01)'],
  ['04.13.2024', '2024-13-04'], // no date, and must not become the thirteenth of April
  ['2024-03-04', '2024-03-04'],
  ['2024.03.04', '2024.03.04'],
  ['10.20.30.40', '10.20.30.40'],
])('%s is read as %s everywhere', (text, read) => {
  for (const order of ['MDY', 'DMY', 'YMD'] as const) expect(withIsoDates(text, order)).toBe(read)
})

test.each([
  ['date', 'timestamp(3) with time zone', 'datetime', '_date', 'tstzrange', 'date[]'],
  ['text', 'time', 'datestyle', 'interval', 'my_date'],
])('%s and others', (...types) => {
  // The first name of a row decides for the whole row: true where it is date, false otherwise.
  expect(types.map(holdsDates)).toEqual(types.map(() => types[0] === 'date'))
})

test.each(['ISO, MDY', 'German, DMY', 'SQL, YMD'])(
  'under %s the server reads the same day in slashes and dashes',
  async (style) => {
    const database = await createPostgresDatabase('postgres18')
    const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)
    // Takes effect only in sessions that start afterwards, so it has to come before the query.
    await onServer(`ALTER DATABASE ${database} SET datestyle = '${style}'`)
    const texts = [
      '04/03/2024',
      '4/3/24',
      '04-03-2024',
      '25/03/2024',
      '03/25/24',
      '24/03/05',
      '1-2-69',
    ]
    // A text that is no date in this order comes back unchanged and is dropped, since one refused
    // cast would fail the whole SELECT. Under MDY, 25/03/2024 would have month 25.
    const read = texts
      .map((text) => [text, withIsoDates(text, dateOrderOf(style))] as const)
      .filter(([text, day]) => text !== day)
    expect(read).not.toEqual([])
    const [days] = await onServer(
      `SELECT ${read.map(([text], at) => `'${text}'::date - '1970-01-01' AS d${at}`).join(', ')}`,
    )
    // Date.parse takes a year-first day as midnight UTC, so the division gives whole days:
    // 1970-01-02 is 1.
    expect(Object.values(days!)).toEqual(read.map(([, day]) => Date.parse(day) / 86_400_000))
  },
)
