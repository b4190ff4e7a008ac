/*
 * Compares the reader that detectedReader writes out with the detecting one from fileReader. Both
 * are queried on the same JSON file and must agree in names, types and rows, or in the error they
 * end with. Where the detected structure cannot be written out, undefined is expected.
 */
import { DuckDBInstance } from '@duckdb/node-api'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { dataFileKind } from '../../shared/data-files/data-file-kind'
import { fileReader } from '../../shared/data-files/create-view-sql'
import { detectedReader } from './detected-reader'

const folder = mkdtempSync(join(tmpdir(), "ketrel it's "))
const instance = await DuckDBInstance.create(':memory:')
const connection = await instance.connect()
afterAll(() => {
  connection.closeSync()
  instance.closeSync()
  rmSync(folder, { recursive: true })
})

const many = (line: string) => line.repeat(30_000)

// The last file ends with 2^64 - 1, too large for a BIGINT, after 30,000 lines that suggest a
// small number.
test.each<[string, string, string]>([
  ['a list of documents', 'i.json', `[{"it's":1,"n":{"X":[1,2]}},{"at":"2024-01-02T10:11:12Z"}]`],
  ['one document', 'j.json', '{"a":1,"b":[{"c":1},{"c":"x"}]}'],
  ['lines of documents', 'k.ndjson', many('{"a":1}\n') + '{"a":18446744073709551615}\n'],
])('what was detected reads the same: %s', async (_, name, content) => {
  const path = join(folder, name)
  writeFileSync(path, content)
  const kind = dataFileKind(path)!
  const reader = fileReader(path, kind)
  const detected = await detectedReader(connection, { reader, path, kind })
  // Without this check a reader that still detects would pass, being compared with its like.
  expect(detected).toContain('auto_detect = false')
  expect(await read(detected!)).toEqual(await read(reader))
})

test.each([
  ['dates in another form', '[{"d":"31-01-2024"},{"d":"25-12-2023"}]'],
  ['names that differ in case', '[{"A":1,"a":2}]'],
])('only detection reads %s', async (name, content) => {
  // The case's title serves as file name, so each case has a file of its own.
  const path = join(folder, `${name}.json`)
  writeFileSync(path, content)
  const reader = fileReader(path, 'json')
  expect(await detectedReader(connection, { reader, path, kind: 'json' })).toBeUndefined()
})

/** A file that cannot be read to its end has an error in place of rows. */
async function read(reader: string): Promise<unknown> {
  try {
    const result = await connection.runAndReadAll(`SELECT * FROM ${reader}`)
    return [result.columnNames(), result.columnTypes().map(String), result.getRowsJson()]
  } catch (error) {
    // Later lines of a DuckDB error may quote the SQL, which differs between the two readers.
    return (error as Error).message.split('\n')[0]
  }
}
