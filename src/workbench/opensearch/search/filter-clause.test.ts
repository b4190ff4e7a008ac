import { expect, test } from 'vitest'
import { filterClause, withFilter } from './filter-clause'

const title = { path: 'title', type: 'text', keyword: 'title.raw', conflicts: null }

test.each([
  [undefined, '@meta.app-name', 'a"b\\c', String.raw`@meta.app-name:"a\"b\\c"`],
  [undefined, 'first name (old)', 'Ada', String.raw`first\ name\ \(old\):"Ada"`],
  [title, 'title', 'Notes', 'title.raw:"Notes"'],
  [{ ...title, keyword: null }, 'title', 'Notes', 'title:"Notes"'],
  [
    { ...title, conflicts: ['keyword', 'text'] },
    'title',
    'Notes',
    '(title.raw:"Notes" OR (title:"Notes" AND NOT _exists_:title.raw))',
  ],
])('%s %s = %s', (leaf, path, value, clause) => {
  expect(filterClause(leaf, path, value)).toBe(clause)
})

test.each([
  [' ', 'n:"1"'],
  ['level:error', 'level:error AND n:"1"'],
  ['msg:"a b" AND NOT (a OR (b c))', 'msg:"a b" AND NOT (a OR (b c)) AND n:"1"'],
  ['at:[1 TO 2]', 'at:[1 TO 2] AND n:"1"'],
  ['(a:1 OR (b:2 AND NOT _exists_:a))', '(a:1 OR (b:2 AND NOT _exists_:a)) AND n:"1"'],
  ['error timeout', '(error timeout) AND n:"1"'],
  ['a:1 OR b:2', '(a:1 OR b:2) AND n:"1"'],
])('%s, narrowed', (query, narrowed) => {
  expect(withFilter(query, 'n:"1"')).toBe(narrowed)
})
