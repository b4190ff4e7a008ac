// Whoever opens a Redis server finds a key among its namespaces, reads it whatever its type, changes it and
// deletes it: on a server alone and on a cluster.

import { afterEach, beforeEach, expect, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import type { RedisWriteOp } from '../src/shared/redis/write-op'
import { startApplication, type RunningApplication } from './support/application'
import { connectToRedis } from './support/connect-to-redis'
import { openRedis, redisConfig, startJsonRelay } from './support/redis'
import { startRelay } from './support/relay'
import { servers } from './support/servers'

/**
 * The callbacks given to page.evaluate run inside the window, where this global exists. Here it is
 * declared for the type checker alone, and using it outside such a callback would fail.
 */
declare const ketrel: KetrelApi

/**
 * tests/redis-tools.test.ts works in database 10 of the same server. DBSIZE, SCAN and FLUSHDB
 * cover one database, so different numbers keep the counts and flushes of the two files apart. The
 * cluster tests pass no database.
 */
const DATABASE = 5

/**
 * Replaced before each test, so the helpers below look it up when they are called rather than
 * holding on to a page.
 */
let app: RunningApplication
beforeEach(async () => {
  app = await startApplication()
})
afterEach(() => app.quit())

/**
 * With a string the whole accessible name must match. Playwright ignores exact when the name is a
 * regular expression, so a pattern has to bring its own anchors.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
const keyRow = (name: string) => app.page.getByRole('treeitem', { name, exact: true })
const cell = (text: string) => app.page.getByRole('gridcell', { name: text, exact: true })
/**
 * The callback reaches the window as source text and can't see variables of this file, so the
 * operation travels as an argument. The same holds for the key in read().
 */
const write = (op: RedisWriteOp) => app.page.evaluate((op) => ketrel.redis.write(op), op)
/**
 * Asks through the app's own bridge instead of a client of the test, so changeEveryType() can
 * check values on a cluster without knowing which node holds the key.
 */
const read = (key: string) => app.page.evaluate((key) => ketrel.redis.getKey(key), key)

async function allowEdits() {
  await button(/Click to allow edits/).click()
}

/**
 * Replaces the whole text of the field at once, without a press for each character. Tests that are
 * about typing use page.keyboard instead.
 */
async function fillIn(label: string, text: string) {
  await app.page.getByRole('textbox', { name: label, exact: true }).fill(text)
}

/**
 * Presses the button inside the dialog, then waits for the dialog to go. A change that is refused
 * leaves it open, so the test fails here and not at some later step.
 */
async function confirm(name: string) {
  await app.page.getByRole('dialog').getByRole('button', { name, exact: true }).click()
  await app.page.getByRole('dialog').waitFor({ state: 'hidden' })
}

/**
 * The line breaks are CRLF and the key has a time to live, because an edit can easily lose both.
 * changeEveryType() checks that each survives.
 */
const first = {
  key: 'shop:string',
  keyType: 'string',
  value: 'one\r\ntwo\r\n',
  ttlSeconds: 900,
} as const
/**
 * One key for each further type, with a single element in each. The literal types kept by as const
 * let every entry be spread into a createKey operation.
 */
const others = [
  { key: 'shop:hash', keyType: 'hash', value: 'Ada', field: 'name' },
  { key: 'shop:list', keyType: 'list', value: 'mail 1' },
  { key: 'shop:set', keyType: 'set', value: 'red' },
  { key: 'shop:zset', keyType: 'zset', value: 'maren', score: 1 },
  { key: 'shop:stream', keyType: 'stream', value: 'paid', field: 'status' },
] as const

/**
 * Needs the keys as first and others describe them, and edits already allowed. It leaves every key
 * with at least one element: Redis removes a list or set that becomes empty, and deleteKeys()
 * would then find no row to click.
 */
async function changeEveryType() {
  const { page } = app
  await keyRow(first.key).click()
  // Text is matched with its white space collapsed, so the CRLF between the words counts as one
  // blank.
  await page.getByText('one two').first().waitFor() // and in the details
  await button('Edit value…').click()
  await fillIn('Value', 'one\n2\n')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  const changed = await read(first.key)
  // The text was typed with bare line feeds but is stored with CRLF, like the value it replaces. A
  // ttlMs that is still a number shows that saving didn't make the key permanent.
  expect(changed).toMatchObject({ value: 'one\r\n2\r\n', ttlMs: expect.any(Number) })

  await keyRow('shop:hash').click()
  await cell('Ada').dblclick()
  // Renames the field and changes its value in one save. The array must match in length too, so a
  // leftover “name” beside “first name” would fail. The old value had no CRLF, and here the line
  // feed stays as typed.
  await fillIn('Field', 'first name')
  await fillIn('Value', 'Ada\nAugusta')
  await confirm('Save')
  expect((await read('shop:hash')).value).toMatchObject({ items: [['first name', 'Ada\nAugusta']] })

  await keyRow('shop:list').click()
  await button('Push').click()
  await fillIn('Value', 'mail 2')
  await page.keyboard.press('Enter')
  await cell('mail 2').waitFor()
  // The form stays open after an element is added, ready for the next, and has to be closed before
  // the grid gets the keys.
  await page.keyboard.press('Escape')
  // Removed only after “mail 2” has arrived, so the list is never empty in between and the key
  // survives.
  await cell('mail 1').click()
  await page.keyboard.press('Delete')
  await confirm('Remove')
  await cell('mail 1').waitFor({ state: 'hidden' })
  expect((await read('shop:list')).value).toMatchObject({ items: ['mail 2'] })

  await keyRow('shop:set').click()
  await button('Add member').click()
  // keyboard.type sends its keys to whatever has the focus. Without this wait the first letters
  // could land outside the field.
  await page.locator('[aria-label="Member"]:focus').waitFor()
  for (const member of ['blue', 'green']) {
    await page.keyboard.type(member) // the second while the first may still be on its way
    await page.keyboard.press('Enter')
  }
  await cell('blue').waitFor()
  await cell('green').waitFor()

  await keyRow('shop:zset').click()
  await cell('maren').click()
  await page.keyboard.press('Enter')
  await fillIn('Score', '2.5')
  await page.keyboard.press('Enter')
  await cell('2.5').waitFor()
  await button('Add member').click()
  // ZADD would simply give an existing member its new score. The form has to refuse instead and
  // name the present score, the 2.5 saved a moment ago, not the 1 the key was created with.
  await fillIn('Member', 'maren')
  await fillIn('Score', '7')
  await page.keyboard.press('Enter')
  await page.getByText('it is there already, as “2.5”').waitFor()
  await page.keyboard.press('Escape')

  await keyRow('shop:stream').click()
  await button('Add entry').click()
  // The entry that exists has only the field “status”, so “total” adds a second column to the
  // grid.
  await fillIn('Field', 'total')
  await fillIn('Value', '12.50')
  await page.keyboard.press('Enter')
  await cell('12.50').waitFor()
  await expect.poll(() => cell('NULL').count()).toBe(2) // each entry lacks the field of the other
  await page.keyboard.press('Escape')
}

/**
 * Deletes the keys one by one through their rows. The list must name everything in the database,
 * since the tree and a scan have to come out empty at the end.
 */
async function deleteKeys(keys: readonly string[]) {
  for (const key of keys) {
    await keyRow(key).click()
    await button('Delete key').click()
    await confirm('Delete')
    // The row has to be gone before the next is clicked, as the rows below it move up.
    await keyRow(key).waitFor({ state: 'hidden' })
  }
  await app.page.getByText('No keys match').waitFor()
  // The empty tree is only what the window shows, so the bridge is asked as well.
  expect((await app.page.evaluate(() => ketrel.redis.scan())).keys).toEqual([])
}

const keys = [first.key, ...others.map(({ key }) => key)]

test('on a server alone, with documents of the JSON module', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  // The app connects to the relay, while the test's own client talks to the server directly. There
  // shop:json is a plain string, which is why set and get work on it.
  const { address } = await startJsonRelay(servers.redis, ['shop:json'])
  // This is 2^53 + 1, which a JavaScript number can't hold: parsed and written again it would end
  // in 992. Seeing 993 shows that the digits were never turned into a number.
  await redis.set('shop:json', '{"id":9007199254740993}')
  await connectToRedis(page, redisConfig(address, { database: String(DATABASE) }))
  // The keys are created behind the back of the tree, which shows them after “Refresh keys”.
  for (const key of [first, ...others]) await write({ kind: 'createKey', ...key })
  await button('Refresh keys').click()
  await keyRow(first.key).waitFor() // the other keys move the row
  await keyRow('shop:json').click()
  await page.getByText('"id": 9007199254740993').first().waitFor()
  await expect.poll(() => button('Delete key').count()).toBe(0) // until edits are allowed

  await page.getByText('"id": 9007199254740993').first().dblclick()
  await button('Unlock').click() // offered to whoever tries to change something
  await button('Edit value…').click()
  // 1e400 is valid JSON but becomes Infinity when JavaScript parses it, and null when that is
  // written again. The server must therefore get the text exactly as typed, down to the blanks.
  await fillIn('Value', '{"id": 9007199254740993, "far": 1e400}')
  await confirm('Save')
  expect(await redis.get('shop:json')).toBe('{"id": 9007199254740993, "far": 1e400}')
  await changeEveryType()
  await deleteKeys([...keys, 'shop:json'])
  await page.getByRole('heading', { name: 'Overview' }).waitFor() // the tabs went with their keys
})

test('on a cluster', async () => {
  // The clients aren't kept; the call matters for what it does to each node. deleteKeys() ends by
  // expecting no key at all, so the nodes must hold none of their own at the start.
  for (const node of servers.redisCluster) await openRedis(node)
  // Only the first node is named. The keys hash to slots of the whole cluster, so the app has to
  // find the other nodes by itself.
  await connectToRedis(app.page, redisConfig(servers.redisCluster[0]!))
  for (const key of [first, ...others]) await write({ kind: 'createKey', ...key })
  await button('Refresh keys').click()
  await allowEdits()
  await changeEveryType()
  await deleteKeys(keys)
})

test('on a cluster, keys are counted, weighed and deleted by pattern on every node', async () => {
  const { page } = app
  const nodes = await Promise.all(servers.redisCluster.map((node) => openRedis(node)))
  // DBSIZE answers for one node only, so the result has one count for each, in the order of the
  // nodes.
  const sizes = () => Promise.all(nodes.map((node) => node.dbsize()))
  const openTool = async (name: string) => {
    await button('Redis tools').click()
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  await connectToRedis(page, redisConfig(servers.redisCluster[0]!))
  await allowEdits()
  await openTool('New key…')
  await fillIn('Key', 'shop:first')
  await fillIn('Value', 'x')
  await confirm('Create key')
  await page.getByRole('heading', { name: 'shop:first' }).waitFor()
  await openTool('redis-cli')
  // Eleven keys and the “shop:first” made above give the 12 that the analyzer and the deletion
  // must report.
  for (let n = 1; n <= 11; n++) {
    await fillIn('Redis command', `SET shop:${n} ${n}`)
    await page.keyboard.press('Enter')
    await button('Send').waitFor() // the next line is taken only now
  }
  // Every node must hold at least one key. Otherwise the totals below could be right although a
  // node was left out.
  expect(Math.min(...(await sizes()))).toBeGreaterThan(0)

  await openTool('Memory analyzer')
  await button('Run analyze').first().click()
  const analyzer = page.getByRole('region', { name: 'Memory analyzer' })
  const patience = { timeout: 60_000 } // while other tests compile
  // The word boundary keeps a number such as 112 from matching.
  await expect.poll(() => analyzer.innerText(), patience).toMatch(/\b12 keys sampled/)
  await openTool('Delete keys matching…')
  await fillIn('Key pattern', 'shop:*')
  await page.keyboard.press('Enter')
  await button('Delete 12 keys').waitFor()
  // The first Enter counts the matching keys. A second one must not start the deletion, which
  // takes a click on the button that names the number.
  await page.keyboard.press('Enter') // once too often
  await button('Delete 12 keys').waitFor()
  await button('Delete 12 keys').click()
  await page.getByText('Deleted 12 keys.').waitFor()
  expect(await sizes()).toEqual(nodes.map(() => 0))
})

// Each case keeps one order: open the editor, change the key through the test's own client, then
// save. A change made before the editor opens would just be shown in it and prove nothing.
test('a key that expired or changed under an open dialog is not written over', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  await redis.set('session', 'x', 'EX', 900)
  await redis.set('text', 'x')
  await redis.rpush('queue', 'a', 'b')
  await redis.hset('user', 'name', 'Ada')
  // These two bytes aren't valid UTF-8. A name decoded to text and encoded again would no longer
  // reach the key.
  await redis.set(Buffer.from([0xff, 0xfe]), 'x')
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  await allowEdits()
  await keyRow('session').click()
  await button('Edit value…').click()
  await fillIn('Value', 'y')
  // To the app this looks like an expiry: the key is gone. A plain SET would bring it back without
  // its time to live, so exists has to stay 0.
  await redis.del('session')
  await button('Save').click()
  await page.getByText('the key has expired').waitFor()
  expect(await redis.exists('session')).toBe(0)
  await page.keyboard.press('Escape')
  // Escape with unsaved text asks first, so the question has to be answered before the next row
  // can be clicked.
  await button('Discard').click()

  await keyRow('text').click()
  await button('Edit value…').click()
  await fillIn('Value', 'y')
  await redis.del('text')
  // SET replaces a key of whatever type without an error, so the app itself must notice that a set
  // has taken the place of the string.
  await redis.sadd('text', 'member')
  await button('Save').click()
  await page.getByText('another value of the type set').waitFor()
  expect(await redis.smembers('text')).toEqual(['member'])
  await button('Cancel').click()

  await keyRow('queue').click()
  await cell('a').dblclick()
  // Pushing on the left moves “a” from index 0 to index 1. Writing to index 0 now would destroy
  // “new”.
  await redis.lpush('queue', 'new')
  await fillIn('Element at index 0', 'A')
  await button('Save').click()
  await page.getByText('the list has changed').waitFor()
  expect(await redis.lrange('queue', 0, -1)).toEqual(['new', 'a', 'b'])
  await button('Cancel').click()

  await keyRow('user').click()
  await cell('Ada').dblclick()
  await fillIn('Value', 'Ada L.')
  // The first save is refused and shows the value found instead. The second goes through, as it is
  // made with that value in view.
  await redis.hset('user', 'name', 'Augusta')
  await button('Save').click()
  await page.getByText('has changed this to “Augusta”').waitFor()
  expect(await redis.hget('user', 'name')).toBe('Augusta')
  await button('Save').click() // the user now knows of the other change
  await cell('Ada L.').waitFor()
  expect(await redis.hgetall('user')).toEqual({ name: 'Ada L.' })

  await cell('Ada L.').dblclick()
  await fillIn('Value', '0')
  await redis.hset('user', 'name', '41')
  await button('Save').click()
  await page.getByText('has changed this to “41”').waitFor()
  // The counter is now at 42, though the message spoke of 41. If the second save insisted on the
  // 41, a busy counter could never be edited.
  await redis.hincrby('user', 'name', 1) // a counter may never stand still
  await button('Save').click()
  await cell('0').waitFor()

  // The row shows each unreadable byte as a backslash, an x and two hex digits. The rename field
  // reads the same notation, so the new name is “old:” followed by the bytes ff and fe. Encoding
  // as latin1 turns each character of the check into one byte.
  await keyRow('\\xff\\xfe').click()
  await button('Key actions').click()
  await page.getByRole('menuitem', { name: 'Rename…' }).click()
  await fillIn('New key name', 'old:\\xff\\xfe')
  await confirm('Rename')
  expect(await redis.exists(Buffer.from('old:\xff\xfe', 'latin1'))).toBe(1)
})

test('on a distant server, quick elements stay apart, and a sent value takes no correction', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  await redis.rpush('queue', 'first')
  await redis.zadd('scores', 1, 'ada')
  await redis.set('note', 'old')
  // Port 0 leaves the choice to the system, so the app is given relay.port. The delay keeps
  // answers on their way while the test goes on typing; against a fast server these cases would
  // hardly arise.
  const relay = await startRelay(servers.redis, 0, { delayMs: 150 })
  const address = { ...servers.redis, port: relay.port }
  await connectToRedis(page, redisConfig(address, { database: String(DATABASE) }))
  await allowEdits()
  await keyRow('queue').click()
  await button('Push').click()
  await page.locator('[aria-label="Value"]:focus').waitFor()
  // Nothing waits between the elements. Each must be sent as its own, in the order typed, and none
  // may run into the next, as in “bertcarl”.
  for (const element of ['bert', 'carl', 'dora']) {
    await page.keyboard.type(element)
    await page.keyboard.press('Enter')
  }
  // The form is closed on a half-typed element. Opened again it still holds “em”, so typing “il”
  // completes “emil”, the fifth element expected below.
  await page.keyboard.type('em')
  await page.keyboard.press('Escape') // while they are still on their way
  await button('Push').click()
  for (const element of ['il', 'fred']) {
    await page.keyboard.type(element)
    await page.keyboard.press('Enter')
  }

  await keyRow('scores').click() // without waiting for them
  await cell('ada').waitFor()
  const queue = ['first', 'bert', 'carl', 'dora', 'emil', 'fred']
  await expect.poll(() => redis.lrange('queue', 0, -1)).toEqual(queue)
  // Added after the grid was loaded, so the app can learn of this member only when its own attempt
  // is refused.
  await redis.zadd('scores', 2, 'bert') // meanwhile, elsewhere
  await button('Add member').click()
  await page.locator('[aria-label="Member"]:focus').waitFor()
  await page.keyboard.type('bert')
  await page.keyboard.press('Tab')
  await page.keyboard.type('3')
  await page.keyboard.press('Enter')
  // The next member is typed before the refusal arrives. The message must therefore name “bert”,
  // and must not put it back over “carl”.
  await page.keyboard.type('carl')
  await page.getByText('bert: Nothing was saved: it is there already, as “2”').waitFor()
  expect(await page.getByRole('textbox', { name: 'Member' }).inputValue()).toBe('carl')
  await page.keyboard.press('Escape')

  await keyRow('note').click()
  await button('Edit value…').click()
  await fillIn('Value', 'new')
  await page.keyboard.press('Control+Enter')
  // The value is already sent, so these letters may not enter the field: it would show “newer”
  // while “new” is stored. The delay keeps the dialog open long enough to look.
  await page.keyboard.type('er')
  const value = page.getByRole('textbox', { name: 'Value' })
  expect(await value.inputValue()).toBe('new')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  expect(await redis.get('note')).toBe('new')
  relay.stop()
})

test('what is typed stays open while the server is gone, and can be saved when it is back', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  await redis.mset({ note: 'old', other: 'still here' })
  // Stopping the relay cuts the app off while the server runs on, so the test's own client keeps
  // working.
  const relay = await startRelay(servers.redis)
  const address = { ...servers.redis, port: relay.port }
  await connectToRedis(page, redisConfig(address, { database: String(DATABASE) }))
  await allowEdits()
  await keyRow('note').click()
  await button('Edit value…').click()
  await fillIn('Value', 'a long text')
  relay.stop()
  // The first attempt meets the broken connection and reports the loss. The second is made while
  // it is known to be down and must say that nothing went out.
  await button('Save').click()
  await page.getByText('The connection was lost').waitFor()
  await button('Save').click()
  await page.getByText('Nothing was sent').waitFor()

  // The same port again, because the saved connection of the app points there.
  const back = await startRelay(servers.redis, relay.port)
  await button('Reconnect now').click()
  await page.getByText('The connection is back').waitFor()
  expect(await page.getByRole('textbox', { name: 'Value' }).inputValue()).toBe('a long text')
  await button('Save').click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  expect(await redis.get('note')).toBe('a long text')

  await button('Edit value…').click()
  await fillIn('Value', 'given up')
  back.stop()
  await button('Save').click()
  await page.getByText('The connection was lost').waitFor()
  await button('Cancel').click()
  await page.locator('main').getByText('a long text').waitFor() // all else stays, too
  await page.getByText(/lost — retrying/).waitFor()

  await keyRow('other').click()
  await button('Dismiss error').click()
  await page.getByText('No data').waitFor()
  // “other” was chosen while there was no connection, so its value was never read. It has to
  // appear after the reconnect without another click on the row.
  const backAgain = await startRelay(servers.redis, relay.port)
  await button('Reconnect now').click()
  await page.locator('main').getByText('still here').waitFor()
  backAgain.stop()
})

test('a read-only connection offers no change', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  await redis.hset('user:1', 'name', 'Ada')
  const settings = { database: String(DATABASE), readOnly: true }
  await connectToRedis(page, redisConfig(servers.redis, settings))
  await keyRow('user:1').click()
  // Enter and a double click open an editor on other connections. Here both must lead to no
  // dialog, and Enter to an explanation.
  await cell('Ada').click()
  await page.keyboard.press('Enter')
  await page.getByText('This connection is read-only').first().waitFor()
  await cell('Ada').dblclick()
  await expect.poll(() => button(/Read-only connection/).isDisabled()).toBe(true)
  // Looks for whatever button begins with one of these verbs, so a new one of that kind is caught
  // too.
  await expect.poll(() => button(/^(Edit|Delete|Remove|Set) /).count()).toBe(0)
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('an audience sees no address and no secret, nor gets them copied or into an editor', async () => {
  const { page } = app
  const redis = await openRedis(servers.redis, DATABASE)
  // The two are masked differently: the address keeps its first letter and its domain, while the
  // password is replaced as a whole.
  await redis.hset('user:1', 'email', 'ada@example.com', 'password', 'hunter2')
  await redis.set('user:2', '{"mail":"ada@example.com","city":"Ulm"}')
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  await page.keyboard.press('Control+Shift+m')
  await keyRow('user:1').waitFor()
  await page.keyboard.press('ArrowDown') // the keys have the focus
  await page.keyboard.press('Enter')
  await page.getByRole('gridcell', { name: 'a•••@example.com' }).waitFor()
  await cell('password').click()
  const details = page.getByRole('complementary', { name: 'Right sidebar' })
  await details.getByText('•••', { exact: true }).waitFor()
  await keyRow('user:2').click()
  await details.getByText('"city"').waitFor()
  // The text of the whole body takes in the tree, the grid and the sidebar at once.
  expect(await page.locator('body').innerText()).not.toMatch(/ada@|hunter2/)

  await button('Key actions').click()
  await page.getByRole('menuitem', { name: 'Copy value' }).click()
  // The value is pasted into a field to see what the clipboard really holds. It has to be the
  // masked text, not the stored one.
  const pattern = page.getByRole('searchbox', { name: /^Scan keys/ })
  await pattern.click()
  await page.keyboard.press('Control+v')
  await expect.poll(() => pattern.inputValue()).toContain('a•••@example.com')

  await allowEdits()
  await expect.poll(() => button('Edit value…').isDisabled()).toBe(true)
  // Revealing enables the button for ten seconds only, so the click on “Edit value…” must follow
  // at once.
  await button('Reveal value for 10 seconds').click()
  await button('Edit value…').click()
  await button('Cancel').click()
  await keyRow('user:1').click()
  await cell('password').dblclick()
  await page.getByText('This row is masked').waitFor()
  // A masked cell carries its own button. Once it has shown the value, the double click that was
  // refused above opens the editor.
  await page.getByRole('gridcell', { name: /^•••/ }).getByRole('button').click()
  await cell('hunter2').dblclick()
  await page.getByRole('dialog', { name: 'Edit field' }).waitFor()
})
