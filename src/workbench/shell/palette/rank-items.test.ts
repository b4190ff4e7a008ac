import { expect, test } from 'vitest'
import { rankItems, scoreItem, scoreText } from './rank-items'

test.each([
  ['users', 'users', 1000],
  ['users', 'users_archive', 892],
  ['users', 'public.users', 693],
  ['users', 'old_users_users', 690],
  ['s_a', 'users_archive', 496],
  ['r q', 'Run query', 600],
  ['q r', 'Run query', 600],
  ['uer', 'Run query', 495],
  ['rq', 'Run query', 110],
  ['ruy', 'Run query', 112],
  [' ', 'Run query', 0],
  ['xyz', 'Run query', -1],
])('%j in %j scores %i', (query, text, score) => expect(scoreText(query, text)).toBe(score))

test('keywords count a little less, and equal scores keep their order', () => {
  const item = (label: string, keywords: string[] = [], group = 'Tables') => ({
    label,
    keywords,
    group,
  })
  expect(scoreItem('dump', { label: 'Back up database…', keywords: ['dump'], boost: 2 })).toBe(997)
  const items = [item('sales.users', ['users']), item('b users'), item('users'), item('a users')]
  expect(rankItems('users', items).map(({ label }) => label)).toEqual([
    ...['users', 'sales.users', 'b users', 'a users'],
  ])

  const tables = Array.from({ length: 150 }, (_, at) => item(`users_${at}`))
  const found = rankItems('users', [...tables, item('find users', [], 'Actions')], {
    limit: 101,
    limitPerGroup: { Tables: 100 },
  })
  expect([found.length, found.at(-1)?.group]).toEqual([101, 'Actions'])
})

test('a key is answered within a frame over 5,000 entries', () => {
  const items = Array.from({ length: 5_000 }, (_, at) => {
    const name = `customer_order_line_${at}`
    return { label: `warehouse.${name}`, keywords: [`warehouse.${name}`, name], group: 'Tables' }
  })
  const workFor = (query: string) => {
    const before = process.cpuUsage() // not the clock: the machine may have more to do
    rankItems(query, items, { limit: 200 })
    return process.cpuUsage(before).user / 1000
  }
  for (const query of ['o', 'cuordli', 'order 49', 'zz']) {
    expect(Math.min(...Array.from({ length: 9 }, () => workFor(query)))).toBeLessThan(16)
  }
})
