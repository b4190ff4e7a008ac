import { DuckDBInstance } from '@duckdb/node-api'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { createViewSql, fileReader } from './create-view-sql'
import { dataFileKind } from './data-file-kind'

test('DuckDB reads each kind of file through its view', async () => {
  const folder = await mkdtemp(join(tmpdir(), "ketrel it's "))
  const instance = await DuckDBInstance.create(':memory:')
  const connection = await instance.connect()
  try {
    const files: [string, string | Buffer][] = [
      ['a.csv', 'id,name\n1,"x, y"\n'],
      ['b.csv.gz', gzipSync('id,name\n1,"x, y"\n')],
      ['c.tsv', 'id\tname\n1\tx, y\n'],
      ['d.json', '[{"id":1,"name":"x, y"}]'],
      ['e.ndjson', '{"id":1,"name":"x, y"}\n'],
    ]
    for (const [name, content] of files) await writeFile(join(folder, name), content)
    const parquet = join(folder, 'f.parquet')
    const copy = `COPY (SELECT 1 AS id, 'x, y' AS name) TO '${parquet.replaceAll("'", "''")}'`
    await connection.run(copy)

    for (const name of [...files.map(([name]) => name), 'f.parquet']) {
      const path = join(folder, name)
      await connection.run(createViewSql(`the "${name}"`, fileReader(path, dataFileKind(path)!)))
      const reader = await connection.runAndReadAll(`SELECT id::int, name FROM "the ""${name}"""`)
      expect(reader.getRowsJson(), name).toEqual([[1, 'x, y']])
    }
  } finally {
    connection.closeSync()
    instance.closeSync()
    await rm(folder, { recursive: true })
  }
})

test('a sheet of a workbook is named, and a database is no view', () => {
  const named = `read_xlsx('/b.xlsx', sheet = 'it''s', stop_at_empty = false)`
  expect(fileReader('/b.xlsx', 'xlsx', "it's")).toContain(named)
  expect(fileReader('/b.xlsx', 'xlsx', '')).toContain("read_xlsx('/b.xlsx', stop_at_empty = false)")
  expect(() => fileReader('/b.duckdb', 'duckdb')).toThrow(
    'A .duckdb file is a database, not a view source.',
  )
})
