/*
 * Copies one hit as CSV and as JSON, with masking switched off and on.
 */
import { expect, test } from 'vitest'
import { documentMasking } from './document-masking'
import { hitsToCsv, hitsToJson } from './hits-as-text'

/**
 * Both rule lists are empty, so whatever is masked below is found by the names and values
 * themselves.
 */
const masking = (active: boolean) =>
  documentMasking({ active, style: 'initial', rules: { sensitive: [], plain: [] } })

test('a spreadsheet gets quotes where it needs them, and no formulas', () => {
  const source = { msg: '=HYPERLINK("http://x")', n: -5 }
  const hit = { index: 'logs', id: '1', score: null, source }
  // The formula gets an apostrophe in front, and its own quotes are doubled. The number -5 stays
  // bare, and the absent field none leaves an empty last cell.
  expect(hitsToCsv([hit], ['msg', 'n', 'none'], masking(false))).toBe(
    `_index,_id,msg,n,none\nlogs,1,"'=HYPERLINK(""http://x"")",-5,`,
  )
})

test('in presentation mode, copies hold no more than the screen shows', () => {
  const source = {
    user: { password: 'hunter2', mails: ['ada@x.org', 'bob@y.org'] },
    contact: '+49 30 901 820',
    factor: 1713.4285714, // has the digits of a telephone number
  }
  const hit = { index: 'users', id: 'ada@x.org', score: null, source }
  // The password is reached twice, inside user and by its own path, and must be hidden both ways.
  const columns = ['user', 'user.password', 'user.mails', 'contact', 'factor']
  expect(hitsToCsv([hit], columns, masking(true)).split('\n')[1]).toBe(
    'users,a•••@x.org,"{password: ""•••"", mails: [""a•••@x.org"", ""b•••@y.org""]}",•••,' +
      '"a•••@x.org, b•••@y.org",•••• 1820,1713.4285714',
  )
  // The factor must still be a number after masking.
  expect(JSON.parse(hitsToJson([hit], masking(true)))).toEqual([
    {
      _index: 'users',
      _id: 'a•••@x.org',
      _score: null,
      _source: {
        user: { password: '•••', mails: ['a•••@x.org', 'b•••@y.org'] },
        contact: '•••• 1820',
        factor: 1713.4285714,
      },
    },
  ])
})
