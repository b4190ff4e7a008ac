import { expect, test } from 'vitest'
import { hitsToCsv } from './hits-as-text'

test('a spreadsheet gets quotes where it needs them, and no formulas', () => {
  const source = { msg: '=HYPERLINK("http://x")', n: -5 }
  const hit = { index: 'logs', id: '1', score: null, source }
  expect(hitsToCsv([hit], ['msg', 'n', 'none'])).toBe(
    `_index,_id,msg,n,none\nlogs,1,"'=HYPERLINK(""http://x"")",-5,`,
  )
})
