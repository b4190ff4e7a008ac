/*
 * Runs csvReader on real files in a temporary folder and queries the SQL it returns in a DuckDB in
 * memory. The tests go through one helper, which writes the content, asks for the reader and
 * returns names, types, rows and the lines above. Cells are compared with those of CsvParser or
 * with fixed values. Folder and connection are shared, and the helper overwrites the same file
 * unless given another name, so the tests must not run at the same time.
 */
import { DuckDBInstance } from '@duckdb/node-api'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { CsvParser } from '../../shared/imports/csv-parser'
import { csvReader } from './csv-reader'

/**
 * The space and the apostrophe make a path that breaks the SQL unless it is quoted properly.
 */
const folder = mkdtempSync(join(tmpdir(), "ketrel it's "))
const instance = await DuckDBInstance.create(':memory:')
const connection = await instance.connect()
afterAll(() => {
  connection.closeSync()
  instance.closeSync()
  rmSync(folder, { recursive: true })
})

/**
 * Gives cells as strings, so that numbers and texts compare alike, but keeps NULL apart from an
 * empty text. The content needs at least one row, because csvReader returns undefined otherwise.
 * The view's name holds both kinds of quotes for the same reason as the folder's.
 */
async function read(
  content: string,
  { delimiter, name = 'file.csv' }: Partial<Record<string, string>> = {},
) {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  const reader = await csvReader(connection, { path, view: 'it\'s "v"', delimiter, misfits: [] })
  const result = await connection.runAndReadAll(`FROM ${reader!.sql}`)
  return {
    names: result.columnNames(),
    types: result.columnTypes().map(String).join(),
    rows: result
      .getRowsJson()
      .map((row) => row.map((cell) => (cell === null ? null : String(cell)))),
    linesAbove: reader!.linesAbove,
  }
}

/**
 * Even so the largest file here has about 330 KB, far below CHECKED_BYTES, so these tests take
 * csvReader's path for small files.
 */
const many = (line: string) => line.repeat(30_000) // more than are looked at

// Of each file, our own parser finds the same cells.
test.each<[string, string, string?]>([
  ['rows that begin with #', `code,n\n${'#N/A,x\n#DIV/0!,y\n'.repeat(900)}a,z\n`],
  ['quotes after the first rows', `id,name\n${many('1,a\n')}2,"b, c"\n3,"d\ne"\n`],
  ['decimal commas without names', '1,5;2,5\n3,5;4,5\n', ';'],
  ['codes and phone numbers', `a,b\n${many('12345,1\n')}01234,+4930\n`],
  [
    'long numbers',
    'a,b,c\n12345678901234567.10,12345678901234567890,1234567890123456789\n1.55,2,3\n',
  ],
  ['versions and words', 'v,c,w\n1.2.10,NO,1_000\n1.3.11,NO,2_000\n'],
  ['empty texts beside missing ones', 'a,b\n"",x\n,y\n'],
  ['a first row of names with a gap', 'id,amount,\nx1,#N/A,p\nx2,6,q\n'],
  ['a first row that is shorter', 'x,y\nx,y,z\np,q,r\n'],
  ['a last row that is longer', `a,b\n${many('x,y\n')}x,y,z\n`],
  ['short rows beside line breaks in quotes', 'a,b,c\nx\ny,"1\r\n2"\n'],
  ['lines that end in several ways', 'a,b\nx,"p, q"\r\ny,z\r\n'],
  ['one column of texts, a few with a tab', 'text\na\tb\nc d\ne\n'],
  ['quotes that are none', 'a\tb\n"hello" he said\tx\n5" pipe\ty\n', '\t'],
])('loses nothing of %s', async (_, content, delimiter = ',') => {
  // In that one content text follows a closing quote, so the quotes are expected to stay in the
  // cells as ordinary characters.
  const isQuoted = !content.includes('he said')
  const parser = new CsvParser({ delimiter, quote: isQuoted ? '"' : '', nullString: '' })
  const cells = [...parser.push(content), ...parser.end()]
  const { names, rows } = await read(content)
  // The parser knows nothing of headers, so found names are put back on top as the first row. A
  // first name that begins with "column" counts as made up, which is why no content may call its
  // first column that.
  const found = names[0]!.startsWith('column') ? rows : [names, ...rows]
  const width = names.length
  // Short rows are filled up as DuckDB pads them: the row x under a,b,c becomes x, null, null.
  const expected = cells.map((row) => Array.from({ length: width }, (_, at) => row[at] ?? null))
  // A gap in the header has a made-up name, such as column2 after id and amount. Only missing
  // cells are filled in from the result, so a wrong name elsewhere still fails.
  if (!names[0]!.startsWith('column'))
    expected[0] = names.map((name, at) => expected[0]![at] ?? name)
  expect(found).toEqual(expected)
})

/**
 * A leap year, counted in UTC so that no time zone shifts a day: 0 gives 2024-01-01 and 365 gives
 * 2024-12-31.
 */
const days = Array.from({ length: 366 }, (_, day) =>
  new Date(Date.UTC(2024, 0, 1 + day)).toISOString().slice(0, 10),
)
/**
 * The long year has to be replaced before the short one, which would otherwise match its first
 * half.
 */
const written = (form: string) => (day: string) =>
  form
    .replace('yyyy', day.slice(0, 4))
    .replace('yy', day.slice(2, 4))
    .replace('mm', day.slice(5, 7))
    .replace('dd', day.slice(8))

// The days above 12 rule out the wrong order of day and month. For dd-mm-yy there are 31 different
// first parts but one last part, so ordersOf does not suspect a year in front.
test.each([
  'dd.mm.yy',
  'dd/mm/yy',
  'dd-mm-yy',
  'dd.mm.yyyy',
  'dd/mm/yyyy',
  'mm/dd/yyyy',
  'mm-dd-yyyy',
  'yyyy/mm/dd',
  'yyyy-mm-dd',
])('reads each day of a year written as %s, beside one with a time', async (form) => {
  const lines = days.map((day) => `${written(form)(day)},${written(form)(day)} 13:05,${day}`)
  const { types, rows } = await read(`day,at,iso\n${lines.join('\n')}\n`)
  expect(types).toBe('DATE,TIMESTAMP,DATE')
  expect(rows).toEqual(days.map((day) => [day, `${day} 13:05:00`, day]))
})

// In the first case 01/02/2024 fits both orders, until 02/13/2024 matches the deciding pattern
// with 13 in second place and makes it month first. 24-01-13 and 24-01-14 have one first part and
// two last parts, so the year may lead and the column stays text. 54 is outside SHORT_YEAR.
// 31.02.2024 fits the pattern, but its cast gives NULL, which costs the whole column its type.
test.each([
  ['a later day decides the order', `d\n${many('01/02/2024\n')}02/13/2024\n`, 'DATE', '2024-01-02'],
  ['no day does', `d\n${many('01/02/2024\n')}`, 'VARCHAR', '01/02/2024'],
  ['years may come first', 'd,e\n24-01-13,1\n24-01-14,1\n', 'VARCHAR,BIGINT', '24-01-13'],
  ['programs disagree on the century', 'd,e\n13.01.54,1\n', 'VARCHAR,BIGINT', '13.01.54'],
  ['there is no such day', 'd,e\n01.01.2024,1\n31.02.2024,1\n', 'VARCHAR,BIGINT', '01.01.2024'],
  [
    'a later one has a time',
    `d\n${many('2024-01-02\n')}2024-01-02 10:11\n`,
    'TIMESTAMP',
    '2024-01-02 00:00:00',
  ],
  [
    'nanoseconds',
    'd,e\n2024-01-02T03:04:05.1234567,1\n',
    'TIMESTAMP_NS,BIGINT',
    '2024-01-02 03:04:05.1234567',
  ],
])('dates: %s', async (_, content, types, first) => {
  const found = await read(content)
  expect([found.types, found.rows[0]![0]]).toEqual([types, first])
})

// The second "a b" becomes "a b_1", and the empty fourth name becomes column3, counted from 0. In
// the bank's file the blank line counts too, which makes 3 lines above.
test.each([
  [
    'names with quotes, twice or missing',
    `a b,a b,"it's",,"say ""x"""\n1,2,3,4,5\n`,
    ['a b', 'a b_1', "it's", 'column3', 'say "x"'],
  ],
  [
    'the number of a row has none',
    ',name,city\n0,ann,Ulm\n1,bob,Ulm\n',
    ['column0', 'name', 'city'],
  ],
  ['one comes again below', 'name,type\nid,key\nname,text\n', ['name', 'type']],
  ['no names', '1,2,3\n4,5,6\n', ['column0', 'column1', 'column2']],
  [
    'lines of a bank above the names',
    '"Konto";"DE12";\n"Von";"1.1.2024";\n\n"Tag";"Text";"Art";"Betrag"\n"30.01.24";"#1";"x";"-1,50"\n"31.01.24";"";"y";"2,00"\n',
    ['Tag', 'Text', 'Art', 'Betrag'],
    3,
  ],
  ['a line for spreadsheets', 'sep=|\r\na|b\r\n1|2\r\n', ['a', 'b'], 1],
  ['comments', '# Station: Ulm, Germany\n# v2\na,b,c\n1,2,3\n', ['a', 'b', 'c'], 2],
])('finds the names: %s', async (_, content, names, linesAbove = 0) => {
  expect(await read(content)).toMatchObject({ names, linesAbove })
})

// What one column shows holds for the others: 0.5 in p proves that dots are decimal, so q becomes
// DOUBLE, while "0,5" leaves 1.234 a text.
test.each([
  ['may group thousands', 'n;q\na;1.234\nb;12.000\nc;5\n', 'VARCHAR,VARCHAR'],
  ['end at the decimals elsewhere', 'n;q;p\na;1.234;0.5\nb;12.000;7\n', 'VARCHAR,DOUBLE,DOUBLE'],
  ['group thousands elsewhere', 'n,q,p\na,1.234,"0,5"\n', 'VARCHAR,VARCHAR,VARCHAR'],
])('dots in numbers %s', async (_, content, types) => {
  expect((await read(content)).types).toBe(types)
})

// DuckDB takes year=2024 in a path as a partition and appends it as a column, although csvReader
// never lists it.
test('a folder may name a column', async () => {
  expect(await read('id\n1\n', { name: 'year=2024/file.csv' })).toMatchObject({
    names: ['id', 'year'],
    rows: [['1', '2024']],
  })
})

// 0.10000000000000001 is longer than 15 characters and comes back as 0.1, so DOUBLE refuses it.
// FLOAT8 accepts it, because toExponential(16) writes the same 17 digits. The unclosed quote ends
// up as text, since it does not enclose a whole cell.
test.each([
  [
    'a quote that is never closed',
    'a,b\n1,"x\n2,y\n',
    [
      ['1', '"x'],
      ['2', 'y'],
    ],
  ],
  [
    'numbers of 17 digits',
    `a\n0.10000000000000001\n${'0.5\n'.repeat(3)}`,
    [['0.1'], ['0.5'], ['0.5'], ['0.5']],
  ],
  [
    'small numbers with an exponent',
    'a\n9.579434990882874e-4\n-9.579434990882874E-04\n111.4\n',
    [['0.0009579434990882874'], ['-0.0009579434990882874'], ['111.4']],
  ],
])('keeps what is in %s', async (_, content, rows) => {
  expect((await read(content)).rows).toEqual(rows)
})

// No way of separating works, as "z" looks quoted even when quotes are switched off. csvReader
// still returns its first attempt, and it is the query on it that fails.
test('a file whose quotes are out of order says in which line', async () => {
  await expect(read('id,t\n1,"a, b"\n2,"x"y\n3,"z"\n')).rejects.toThrow('Line: 3')
})
