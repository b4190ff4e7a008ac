// Whoever runs a Redis server types commands, looks for what fills its memory, follows its messages and looks after
// its clients and settings.

import { afterEach, beforeEach, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectToRedis } from './support/connect-to-redis'
import { openRedis, redisConfig } from './support/redis'
import { servers } from './support/servers'

/**
 * The tests count and flush the whole database, so nothing else may keep keys under this number
 * meanwhile.
 */
const DATABASE = 10

let app: RunningApplication
beforeEach(async () => {
  app = await startApplication()
})
afterEach(() => app.quit())

const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
const field = (name: string) => app.page.getByRole('textbox', { name, exact: true })
const cell = (text: string) => app.page.getByRole('gridcell', { name: text, exact: true })
const dialog = () => app.page.getByRole('dialog')
const allowEdits = () => button(/Click to allow edits/).click()

async function openTool(name: string) {
  await button('Redis tools').click()
  await app.page.getByRole('menuitem', { name, exact: true }).click()
}

/** Resolves to the last lines of the output, once the server has answered. */
async function run(line: string): Promise<string> {
  await field('Redis command').fill(line)
  await app.page.keyboard.press('Enter')
  return newestOutput()
}

/**
 * Call it after a command was sent. It waits for the answer and for the prompt to be free again,
 * then returns the text of the entry.
 */
async function newestOutput(): Promise<string> {
  // A locator is looked up anew at each use, so last() follows the log as it grows.
  const entry = app.page.getByRole('log').locator('> div > div').last()
  await expect.poll(() => entry.innerText()).not.toContain('waiting…')
  await button('Send').waitFor() // the next line is taken only now
  return entry.innerText()
}

test('a command line that asks before it destroys, and ends what waits', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  await button('Open redis-cli').click()
  // Refused before it reaches the server, as the count of 0 below confirms. The line stays in the
  // history, where ArrowUp finds it once edits are allowed.
  expect(await run('SET greeting "hello there"')).toContain('turn on edit mode')
  expect(await redis.dbsize()).toBe(0)
  await allowEdits()
  await field('Redis command').click()
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  expect(await newestOutput()).toContain('OK')
  expect(await redis.get('greeting')).toBe('hello there')

  // run() would wait for output, but here a dialog comes first, so the line is sent by hand. After
  // “Cancel” the one key must still exist.
  await field('Redis command').fill('FLUSHDB')
  await page.keyboard.press('Enter')
  await dialog().getByRole('button', { name: 'Cancel' }).click()
  expect(await redis.dbsize()).toBe(1)
  // Blocks for up to 25 seconds, as nothing is ever pushed to “queue”.
  await field('Redis command').fill('BLPOP queue 25')
  await page.keyboard.press('Enter')
  // “Cancel” is pressed only after the server itself lists the command as running; earlier it
  // might end a command that isn't waiting yet. BLPOP then answers (nil), as it does when its time
  // is up.
  await expect.poll(() => redis.client('LIST')).toContain(' cmd=blpop ')
  await button('Cancel').click()
  expect(await newestOutput()).toContain('(nil)')
  await page.keyboard.type('FLUSHDB') // the focus is back
  await page.keyboard.press('Enter')
  await dialog().getByRole('button', { name: 'Run' }).click()
  await expect.poll(() => redis.dbsize()).toBe(0)

  await field('Redis command').fill('SET half "typed')
  await openTool('Slowlog')
  await app.quit()
  // The new app opens the data folder of the old one, where the unfinished line must have been
  // kept. Assigning it to app lets afterEach quit the right one.
  app = await startApplication(app.dataFolder)
  await openTool('redis-cli')
  await expect.poll(() => field('Redis command').inputValue()).toBe('SET half "typed')
})

test('a large keyspace is weighed, and a long analysis can be stopped', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  // Building the keys in one script saves 72,000 round trips. It returns the sum of MEMORY USAGE
  // over the 12,000 lists, the exact figure the analyzer has to arrive at. The final 0 says that
  // no key names are passed.
  const total = await redis.eval(
    `for i = 1, 60000 do redis.call('SET', 'other:' .. i, i) end
    local total = 0
    for i = 1, 12000 do
      redis.call('RPUSH', 'cart:' .. i, 'apple', 'pear')
      total = total + redis.call('MEMORY', 'USAGE', 'cart:' .. i)
    end
    return total`,
    0,
  )
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  await openTool('Memory analyzer')
  // Fewer than the 72,000 keys of the database but more than the 12,000 that match, so the pattern
  // alone decides what is counted.
  await field('Sample cap').fill('50000')
  await page.getByRole('searchbox', { name: 'MATCH pattern', exact: true }).fill('cart:*')
  await page.keyboard.press('Enter')
  await page.getByText(/^12,000 keys sampled · [^u]*$/).waitFor()
  const types = page.getByRole('list', { name: 'Memory by type' }).getByRole('listitem')
  // The whole list is compared, so a row for the strings under “other:” would fail as well as a
  // wrong sum.
  expect(await types.evaluateAll((rows) => rows.map((row) => row.getAttribute('title')))).toEqual([
    `list: ${Number(total).toLocaleString('en-US')} bytes in 12,000 keys`,
  ])

  // Without the pattern there is much more to go through, which leaves time to press “Cancel
  // analyze”.
  await page.getByRole('searchbox', { name: 'MATCH pattern', exact: true }).fill('')
  await page.keyboard.press('Enter')
  await button('Cancel analyze').click()
  await page.getByText(/keys sampled · stopped early/).waitFor()
  await redis.flushdb()
})

test('a fast channel leaves the window usable and its memory bounded', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  await openTool('Pub/sub subscribe…')
  await field('Channel').fill('ticker')
  await page.keyboard.press('Enter')
  await page.getByText('Waiting for messages…').waitFor()
  // Three bursts of 5,000 messages, each sent in one batch. The filter is filled in right after
  // every burst and would time out if the window were stuck.
  for (let second = 0; second < 3; second++) {
    const messages = redis.pipeline()
    for (let n = 0; n < 5_000; n++) messages.publish('ticker', `price ${n}`)
    await messages.exec()
    await page.getByRole('searchbox', { name: 'Filter messages' }).fill(`price ${second}`)
  }
  await page.getByRole('searchbox', { name: 'Filter messages' }).fill('')
  // Publishes again at every poll, so the number of “closed” messages isn't fixed. It is at least
  // one, which is why the total below must be above 15,000 and not equal to it.
  const closings = async () => {
    await redis.publish('ticker', 'closed') // the first may be among those that are left out
    return cell('closed').count()
  }
  await expect.poll(closings).toBeGreaterThan(0)
  // From the element that ends in “dropped” to its parent, whose text holds all the numbers of the
  // footer.
  const footer = await page
    .getByText(/dropped$/)
    .locator('..')
    .innerText()
  // The second number isn't needed and is skipped. “13,001” becomes 13001; taking out one comma is
  // enough below a million.
  const [kept = 0, , dropped = 0] = footer
    .match(/\d+(?:,\d+)*/g)!
    .map((text) => Number(text.replace(',', '')))
  expect(kept).toBeLessThanOrEqual(2_000)
  expect(kept + dropped).toBeGreaterThan(15_000) // none was lost without a word

  await button('Unsubscribe').click()
  // NUMSUB answers with the channel and its number of subscribers. 0 means the server was told
  // too, not just the window.
  await expect.poll(() => redis.pubsub('NUMSUB', 'ticker')).toEqual(['ticker', 0])
})

test('clients, settings and passwords of a server', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  // A second client to be killed, so that the one used for the checks keeps its connection.
  const other = await openRedis(servers.redis, DATABASE)
  const id = await other.client('ID')
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  await allowEdits()
  await openTool('Server info')
  await cell('redis_version').waitFor()
  await page.getByRole('tab', { name: 'Clients' }).click()
  await button(`Kill client ${id}`).click()
  await dialog().getByRole('button', { name: 'Kill client' }).click()
  await dialog().waitFor({ state: 'hidden' })
  await button(`Kill client ${id}`).waitFor({ state: 'hidden' })
  expect(await other.client('ID')).not.toBe(id) // it had to connect again

  // The connection that fetched this list shows CLIENT LIST as its latest command, which marks it
  // as the app's own. Trying to kill it must be reported in the dialog, which stays open.
  const own = page.getByRole('row').filter({ hasText: 'client|list' })
  await own.getByRole('button', { name: /Kill client/ }).click()
  await dialog().getByRole('button', { name: 'Kill client' }).click()
  await dialog().getByText('was not disconnected').waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('tab', { name: 'Config' }).click()
  await page.getByRole('searchbox', { name: 'Filter parameters' }).fill('requirepass')
  await cell('requirepass').click()
  // Searches the whole HTML, attributes included, so a password that is merely hidden from view
  // would be found.
  expect(await page.content()).not.toContain(servers.redis.password)
  await button('Show passwords').click()
  await cell(servers.redis.password).waitFor()
  await page.keyboard.press('Control+Shift+m') // presentation mode hides the passwords
  await cell(servers.redis.password).waitFor({ state: 'hidden' })
  await openTool('redis-cli')
  // The command is typed, not filled in, so the prompt must have the focus first.
  await page.locator('[aria-label="Redis command"]:focus').waitFor()
  await page.keyboard.type('CONFIG GET requirepass')
  await page.keyboard.press('Enter')
  const details = page.getByRole('complementary', { name: 'Right sidebar' })
  await details.getByRole('region', { name: 'reply' }).getByText('•••').waitFor()
  expect(await page.content()).not.toContain(servers.redis.password)
  await page.keyboard.press('Control+Shift+m')

  // This setting belongs to the whole server and not to one database, so the test sets it again
  // when it is done.
  await redis.config('SET', 'notify-keyspace-events', '')
  await openTool('Keyspace events tail')
  await button('Enable').click()
  await button('Run CONFIG SET').click()
  // Events aren't stored for later. The key may be set only once the tail is really listening, or
  // it would never show up.
  await page.getByText('so this tail stays empty').waitFor({ state: 'hidden' })
  await redis.set('demo', 1)
  await cell('demo').waitFor()
  await redis.config('SET', 'notify-keyspace-events', '')
})
