// The largest results, all their rows on one page: how soon they stand, how they scroll, and what the things
// cost that go through every cell.

import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { busyTime, holdScrolling, holdTo, sample } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'

declare const ketrel: KetrelApi

const KEY_REPEAT_MS = 33
const AT_ONCE_MS = 100 // what still feels like the answer to a key
const NO_FREEZE_MS = 250 // for what goes through every row or column
const MEGABYTES_MS = 500 // for what reads all of a huge value

/**
 * Five kinds of value, in SQL over the row number i. Because 7919 and 10007 are both prime, i *
 * 7919 % 10007 differs for each of the 10,000 rows and jumps about: row 1 gives 7919 and row 2
 * gives 5831. Sorting such a column therefore has real work to do.
 */
const kinds = [
  (n: number) => `i * ${n + 1} AS int${n}`,
  (n: number) => `left(md5((i + ${n})::text), 12) AS text${n}`,
  (n: number) => `timestamptz '2026-01-01' + (i * 7919 % 10007) * interval '1 hour' AS time${n}`,
  (n: number) => `(i * 7919 % 10007 / 7.0)::numeric(30, 16) AS amount${n}`,
  (n: number) => `jsonb_build_object('n', i * 7919 % 10007) AS json${n}`,
]
/**
 * The kinds take turns, and the number in a name is the position of the column: int0, text1,
 * time2, amount3, json4, int5 and so on.
 */
const columns = (count: number) =>
  Array.from({ length: count }, (_, n) => kinds[n % kinds.length]!(n)).join(', ')

let app: RunningApplication
let runs = 0

beforeAll(async () => {
  // Three tables, each large in its own way. With the mark that run adds, the 29 columns of long
  // become 30. In heavy, a text is 100,000 times 33 characters, so 3.3 MB, and each document holds
  // about 60,000 objects; two rows of both make the four huge cells.
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE long AS SELECT ${columns(29)} FROM generate_series(1, 10000) i;
     CREATE TABLE wide AS SELECT ${Array.from({ length: 1_500 }, (_, n) => `i + ${n} AS c${n}`)}
       FROM generate_series(1, 200) i;
     CREATE TABLE heavy AS SELECT repeat(md5(i::text) || ' ', 100000) AS text,
       (SELECT jsonb_agg(jsonb_build_object('n', n, 'name', md5(n::text)))
        FROM generate_series(i, 60000) n) AS document
       FROM generate_series(1, 2) i`,
  )
  app = await startApplication()
  // The page size is stored by a first start, and the second start on the same data folder begins
  // with it. Without it, the 10,000 rows would be spread over several pages.
  await app.page.evaluate(() => ketrel.settings.set({ defaultPageSize: 10_000 }))
  await app.quit()
  app = await startApplication(app.dataFolder)
  await connectInWindow(app.page, database)
  // The size of the window decides how many cells are drawn, so it is fixed for comparable times.
  await app.page.setViewportSize({ width: 1_440, height: 900 })
})
afterAll(() => app.quit())

const grid = () => app.page.getByRole('grid')
const firstCell = () => app.page.locator('[role="gridcell"]').first()
const pressing = (key: string) => busyTime(app.page, () => app.page.keyboard.press(key))

/** Returns the time from the last message of the application to the end of the frame that shows the rows. */
async function run(table: string): Promise<number> {
  const { page } = app
  // Each query selects a mark of its own as the first column. The first cell then tells the new
  // result from the one before, even when the same table is read again.
  const mark = `run ${++runs}`
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(`SELECT '${mark}' AS run, * FROM ${table}`)
  // The watch has to be in place before the query is sent. Its promise is wrapped in an object
  // because evaluateHandle would wait for a bare one, and the key below would never be pressed.
  const watch = await page.evaluateHandle((mark) => {
    // The socket is out of the page's reach, but its messages have to be opened.
    const data = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!
    let arrivedAt = NaN
    // Whoever reads the data of a message now passes through this getter, which notes the time for
    // buffers of more than 10,000 bytes. Small messages do not count, and of several large ones
    // the last does.
    Object.defineProperty(MessageEvent.prototype, 'data', {
      get(this: MessageEvent) {
        const value: unknown = data.get!.call(this)
        if (value instanceof ArrayBuffer && value.byteLength > 10_000) arrivedAt = performance.now()
        return value
      },
    })
    const time = new Promise<number>((resolve) => {
      const look = () => {
        if (document.querySelector('[role="gridcell"]')?.textContent !== mark) {
          return void requestAnimationFrame(look)
        }
        // The original property is put back before the next run wraps it again; otherwise the
        // getters would pile up.
        Object.defineProperty(MessageEvent.prototype, 'data', data)
        // A timer set in a frame's callback runs after the callback, so the layout and painting of
        // that frame can still count.
        setTimeout(() => resolve(performance.now() - arrivedAt))
      }
      look()
    })
    return { time }
  }, mark)
  await page.keyboard.press('Control+Enter')
  // Here the promise inside the handle is awaited, and its number comes back from the page.
  return watch.evaluate(({ time }) => time)
}

test('10,000 rows by 30 columns appear, and leave no memory behind', async () => {
  const devTools = await app.page.context().newCDPSession(app.page)
  // Garbage is collected first, so the figure covers only what something still refers to.
  async function heapMegabytes() {
    await devTools.send('HeapProfiler.collectGarbage')
    return (await devTools.send('Runtime.getHeapUsage')).usedSize / 1e6
  }
  const small = 'long LIMIT 100'
  await run(small)
  // The heap is measured with the same small result on screen before and after. The difference is
  // then what the seven large results left behind.
  const before = await heapMegabytes()
  holdTo('rows shown after their arrival', await sample(7, () => run('long')), 100)
  // More than 240,000 px for 10,000 rows means over 24 px a row, which a grid with only part of
  // the rows would not reach.
  expect(await grid().evaluate(({ scrollHeight }) => scrollHeight)).toBeGreaterThan(240_000)
  // A cell of the large result is selected before the result is replaced, so rows kept alive by a
  // selection would count as well.
  await firstCell().click()
  await run(small)
  await app.page.waitForTimeout(2_000) // until then, some timers still refer to the rows
  holdTo('kept of seven replaced results', [(await heapMegabytes()) - before], 5, 'MB')
})

test('they scroll', async () => {
  await run('long')
  await holdScrolling(grid(), 'down by 3,000 px a second', { top: 50 })
  await holdScrolling(grid(), 'sideways by 2,400 px a second', { left: 40 })
  await holdScrolling(grid(), 'dragging the scroll bar', { top: 2_400 })
})

test('they are sorted, searched, selected and copied', async () => {
  const { page } = app
  await run('long')
  // One column of each kind is sorted, since numbers, texts, times, decimals and JSON may each be
  // compared in their own way.
  for (const name of ['int0', 'text1', 'time2', 'amount3', 'json4']) {
    const header = grid().getByRole('columnheader', { name })
    await header.scrollIntoViewIfNeeded()
    const { x, y } = (await header.boundingBox())!
    // The place of the header is looked up beforehand and clicked with the bare mouse, so the time
    // does not include finding the element.
    const click = () => busyTime(page, () => page.mouse.click(x + 20, y + 10))
    holdTo(`sorting by ${name}`, await sample(2, click), NO_FREEZE_MS)
  }
  await firstCell().click()
  holdTo('an arrow key', await sample(9, () => pressing('ArrowDown')), KEY_REPEAT_MS)
  // The wait for the statistics is part of the measured work, so their calculation over all cells
  // is included.
  const selectAll = async () => {
    await page.keyboard.press('Control+a')
    await page.waitForSelector('[title="Selection statistics"]')
  }
  holdTo('selecting all, with its figures', [await busyTime(page, selectAll)], NO_FREEZE_MS)
  holdTo('copying all', await sample(3, () => pressing('Control+c')), NO_FREEZE_MS)
  await page.keyboard.press('Control+f')
  // The runs type 2, 0, 2 and 6 in turn, so the search text grows with each sample.
  holdTo('a letter in the find bar', await sample(4, (at) => pressing('2026'[at]!)), AT_ONCE_MS)
  await page.keyboard.press('Escape')
})

test('1,500 columns appear and scroll', async () => {
  holdTo(
    '1,500 columns shown after their arrival',
    await sample(3, () => run('wide')),
    NO_FREEZE_MS,
  )
  await holdScrolling(grid(), 'sideways through 1,500 columns', { left: 40 })
  await firstCell().click()
  holdTo('an arrow key among them', await sample(5, () => pressing('ArrowDown')), AT_ONCE_MS)
})

test('cells of megabytes appear and open', async () => {
  // The page's own time is measured: the attached debugger copies every message, which takes a second here.
  const devTools = await app.page.context().newCDPSession(app.page)
  await devTools.send('Performance.enable')
  // DevTools reports these durations in seconds, summed up since they began to be counted. They
  // are added together in milliseconds, and only the difference between two readings has a
  // meaning.
  async function ownTime() {
    const { metrics } = await devTools.send('Performance.getMetrics')
    const own = metrics.filter(({ name }) => /^(Script|Layout|RecalcStyle)Duration$/.test(name))
    return own.reduce((sum, { value }) => sum + value * 1_000, 0)
  }
  const showing = async () => {
    const before = await ownTime()
    await run('heavy')
    return (await ownTime()) - before
  }
  holdTo('13 MB in four cells, scripts and layout', await sample(3, showing), MEGABYTES_MS)
  await firstCell().click()
  // The first cell holds the mark, so the steps to the right reach text and then document, in the
  // order of the table's columns.
  for (const kind of ['text', 'document']) {
    holdTo(`going to a ${kind} of 3 MB`, [await pressing('ArrowRight')], AT_ONCE_MS)
    holdTo('opening it', [await pressing('Space')], MEGABYTES_MS)
  }
  await app.page.keyboard.press('Escape')
  holdTo('going to the next row of them', [await pressing('ArrowDown')], NO_FREEZE_MS)
})
