import { expect, test } from 'vitest'
import { POSTGRES } from '../../../shared/engines/sql-dialect'
import { CsvExportOptions } from '../../../shared/exports/export-job'
import type { Row } from '../../../shared/results/query-result'
import { formatResult } from './result-text'

const columns = ['a|b', '<n>'].map((name) => ({ name, dataTypeID: 0, dataTypeName: 'jsonb' }))
const rows: Row[] = [
  ['x|y\r\nz', null],
  [{ k: ['"&'] }, 1e21],
  ['a\t\n b', false],
]

test.each([
  [
    'markdown',
    rows,
    '| a\\|b | <n> |\n| --- | --- |\n| x\\|y<br>z | NULL |\n| {"k":["\\"&"]} | 1e+21 |\n| a\t<br> b | false |',
  ],
  ['markdown', [], '| a\\|b | <n> |\n| --- | --- |'],
  [
    'html',
    rows.slice(0, 2),
    '<table>\n<thead><tr><th>a|b</th><th>&lt;n&gt;</th></tr></thead>\n<tbody>\n' +
      '<tr><td>x|y\r\nz</td><td></td></tr>\n' +
      '<tr><td>{&quot;k&quot;:[&quot;\\&quot;&amp;&quot;]}</td><td>1e+21</td></tr>\n</tbody>\n</table>',
  ],
  ['tsv', rows, 'a|b\t<n>\nx|y z\t\n{"k":["\\"&"]}\t1e+21\na  b\tfalse'],
  ['csv', [], 'a|b,<n>\n'], // without the mark that begins a file
  ['sql', [[null, null]], 'INSERT INTO target_table ("a|b", "<n>") VALUES (NULL, NULL);\n'],
] as const)('%s', (format, rows, text) => {
  const result = { columns, rows: rows as Row[], rowCount: rows.length, durationMs: 0 }
  const options = { csv: CsvExportOptions.parse({}), dialect: POSTGRES }
  expect(formatResult(result, format, options)).toBe(text)
})
