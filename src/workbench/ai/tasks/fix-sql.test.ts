/*
 * Follows a failed statement to the model and back: which block readFix accepts, how hidden
 * passwords return, where a long statement is cut, and where placeOf finds the statement in the
 * editor's text. No model is asked; the answers are written here or made from the prompt itself.
 */
import { expect, test } from 'vitest'
import { redactToRestore } from '../../../shared/redaction/redact-to-restore'
import { SchemaColumn } from '../../../shared/schema/schema-info'
import { placeOf } from './apply-fix'
import { fixSqlPrompt, readFix } from './fix-sql'

const block = (code: string, lang = 'sql') => `\`\`\`${lang}\n${code}\n\`\`\``

test.each<[string, string, string | undefined]>([
  ['the SQL among other blocks', `${block('{}', 'json')}\n${block('SELECT 1;')}`, 'SELECT 1'],
  ['a block without a language', `${block('{}', 'json')}\n${block('SELECT 1', '')}`, 'SELECT 1'],
  ['none in another language', block('SELECT 1', 'json'), undefined],
  ['none of two statements', block('SELECT 1; DROP TABLE t'), undefined],
  ['none that was cut off', '```sql\nDELETE FROM t', undefined], // the WHERE may be missing
  ['none in an empty block', block(''), undefined],
])('a fix is %s', (_, answer, sql) => {
  expect(readFix(`Wrong name.\n\n${answer}`, redactToRestore(''))?.sql).toBe(sql)
})

test('passwords stay here, and the fix has them where they belong', () => {
  // The first password holds a quote and "$&", which String.replace would expand to the matched
  // text if it were used as a plain replacement.
  const failed = `CREATE USER a IDENTIFIED BY "o'ne$&" COMENT x; SELECT dblink('password=two2 x'), E'\\'' = "password"; INSERT INTO u VALUES ('three3')`
  const column = { schema: 's', table: 'u', name: 'password', dataType: 'text', ordinal: 1 }
  const hidden = redactToRestore(failed, [SchemaColumn.parse(column)])
  const prompt = fixSqlPrompt(hidden, "syntax error near 'two2'")
  expect(prompt).not.toMatch(/ne\$&|two2|three3/)
  // 7 is the length of the opening fence with its line end, and -4 drops the last line end and the
  // closing fence.
  const sent = prompt.slice(prompt.indexOf('```sql\n') + 7, -4)
  const answer = (sql: string) => readFix(block(sql), hidden)
  // Cutting all from the second statement on leaves some passwords without a place.
  expect(answer(sent.replace(/; SELECT.*/, ''))).toMatchObject({ hasSecrets: false })
  // The semicolons become commas because readFix rejects an answer of several statements.
  const fixed = answer(sent.replace('COMENT', 'COMMENT').replaceAll(';', ','))
  expect(fixed?.sql).toBe(failed.replace('COMENT', 'COMMENT').replaceAll(';', ','))
  expect(fixed?.hasSecrets).toBe(true)
})

test('a long statement stays within its block of the question', () => {
  const prompt = fixSqlPrompt(redactToRestore('x'.repeat(12_001)), 'no such column')
  expect(prompt.slice(prompt.indexOf('```'))).toBe(
    `\`\`\`sql\n${'x'.repeat(12_000)}\n-- … truncated\n\`\`\``,
  )
})

test.each([
  ['where the error was marked', 'a; a', { start: 3, end: 4 }, 3],
  ['the only one', 'b; a', { start: 0, end: 1 }, 3],
  ['unknown among two', 'a; a', null, undefined],
  ['unknown once it was changed', 'b', null, undefined],
])('the place of the failed statement: %s', (_, text, range, place) => {
  expect(placeOf('a', text, range)).toBe(place)
})
