import { expect, test } from 'vitest'
import { dataFileKind, dataFilePathProblem, formatFromPath } from './data-file-kind'

test.each([
  ['/x/sales.CSV.GZ', 'csv', undefined],
  ['C:\\x\\notes.tab', 'tsv', 'tsv'],
  ['events.jsonl', 'ndjson', 'ndjson'],
  ['.csv', 'csv', 'csv'],
  ['store.ddb', 'duckdb', undefined],
  ['data.parquet', 'parquet', undefined],
  ['data.parquet.gz', undefined, undefined],
  ['archive.gz', undefined, undefined],
  ['csv', undefined, undefined],
  ['/a.csv/b', undefined, undefined],
  ['report.TXT', undefined, 'csv'],
  ['dump.sql', undefined, 'sql'],
])('%s opens as %s and is imported as %s', (path, kind, format) => {
  expect(dataFileKind(path)).toBe(kind)
  expect(formatFromPath(path)).toBe(format)
})

test.each([
  ['/data/a.csv', undefined],
  ['', 'The file path is not valid.'],
  ['a\0.csv', 'The file path is not valid.'],
  ['/data [old]/a.csv', 'File names containing * ? [ or ]'],
  ['legacy.XLS', 'Old .xls workbooks'],
  ['report.pdf', 'Unsupported file type.'],
])('%j: %s', (path, problem) => {
  const found = dataFilePathProblem(path)
  if (problem === undefined) expect(found).toBeUndefined()
  else expect(found).toContain(problem)
})
