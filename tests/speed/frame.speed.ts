// The frame of the workbench: how soon it is there, and whether it stays light with many tabs and tables.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, describe, test } from 'vitest'
import {
  launch,
  newDataFolder,
  startApplication,
  type RunningApplication,
} from '../support/application'
import { busyTime, holdTo, sample, timeUntilShown } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'
import { postgresConfig } from '../support/worker'

/**
 * At 60 frames a second a frame lasts 16.7 ms.
 */
const FRAME_MS = 16
// The browser draws in software here, so that what changes much of the window takes longer than a frame.
const OPENED_MS = 33
const UNNOTICED_MS = 50 // from here on a browser calls a task long
const TABS = 200
const TABLES = 5_000

test('the frame is drawn soon after the page begins to load', async () => {
  const folder = newDataFolder()
  // All six starts share one data folder. The first finds it empty and has to compile the scripts,
  // so it is split off and judged alone; the other five find what it left there.
  const [first = NaN, ...later] = await sample(6, async () => {
    const app = await launch(folder, { KETREL_DEVTOOLS_PORT: '0' })
    await pause(3_000) // a page loads more slowly with a debugger attached, which users have not
    // Chromium writes the port that it listens on into the first line of this file.
    const [port] = readFileSync(join(folder, 'window', 'DevToolsActivePort'), 'utf8').split('\n')
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    // The page has recorded the mark itself, counted from the start of its own loading, so
    // attaching three seconds later does not change the value. The wait goes on while the entry is
    // undefined.
    const mark = await browser
      .contexts()[0]
      ?.pages()[0]
      ?.waitForFunction(() => performance.getEntriesByName('frame drawn')[0]?.startTime)
    const time = (await mark?.jsonValue()) ?? NaN
    // Closing a browser that was reached over CDP only disconnects from it. The process is
    // therefore killed as well, and its end awaited, before the next start uses the same folder.
    await browser.close()
    app.process.kill()
    await app.ended
    return time
  })
  holdTo('Frame drawn, at a start of the application', later, 400)
  holdTo('Frame drawn, at the first start, which compiles its scripts', [first], 400)
})

// The tests in this group share one page and run in order, so each has to leave it in a state in
// which the next can begin.
describe(`with ${TABS} tabs`, () => {
  let app: RunningApplication
  let page: Page

  beforeAll(async () => {
    app = await startWithSaved(await createPostgresDatabase('postgres18'))
    page = app.page
    // Each text ends in an open comment, so that the digits typed at its end become `-- 111` and
    // stay valid SQL however many are added.
    const tabs = Array.from({ length: TABS }, (_, index) => ({
      kind: 'sql',
      title: `report-${index}.sql`,
      sql: `select id, total\nfrom orders\nwhere customer_id = ${index};\n`.repeat(10) + '-- ',
    }))
    // The tabs must be stored before the connection is opened by the click below. The key ends in
    // the id under which `startWithSaved` saves the connection. With `activeIndex` 100 the tab
    // `report-100.sql` is in front, which is why the text `customer_id = 100` is awaited.
    await page.evaluate(
      (strip) => localStorage.setItem('ketrel.tabs.v1.shop', JSON.stringify(strip)),
      { v: 1, activeIndex: 100, tabs },
    )
    await page.getByRole('main').getByText('Shop').click()
    await page.locator('.view-line', { hasText: 'customer_id = 100' }).first().click()
  })
  afterAll(() => app.quit())

  test('typing', async () => {
    await page.keyboard.press('Control+End')
    const times = await sample(21, () => busyTime(page, () => page.keyboard.press('1')))
    holdTo('A key in the editor', times, FRAME_MS)
  })

  test('switching tabs', async () => {
    const go = (key: string) => () => busyTime(page, () => page.keyboard.press(key))
    // Both keys stay down during the samples, so that only the press of the bracket is measured.
    for (const held of ['Control', 'Shift']) await page.keyboard.down(held)
    holdTo('To a tab not yet seen', await sample(21, go(']')), UNNOTICED_MS)
    // This has to come second: it goes back over the tabs that the measurement before has opened.
    holdTo('To a tab seen before', await sample(21, go('[')), UNNOTICED_MS)
    for (const held of ['Control', 'Shift']) await page.keyboard.up(held)
  })

  test('a screen that is fetched on first use', async () => {
    const open = () => page.keyboard.press('Control+Shift+h')
    // There is a single sample because only the first opening has to fetch the screen.
    const time = await timeUntilShown(page, open, { selector: 'main h2' })
    holdTo('The history, the first time', [time], 200)
    await open()
  })

  test('opening menus', async () => {
    const menus = [
      ['The menu of a tab', page.getByRole('tab', { name: 'report-100.sql' }), 'right'],
      ['The list of all tabs', page.getByTitle('All open tabs'), 'left'],
      ['The connection switcher', page.getByLabel('Switch connection or database'), 'left'],
    ] as const
    for (const [name, opener, button] of menus) {
      // The pointer is moved there beforehand, so that neither its way nor the effects of hovering
      // are measured, only the press and the release.
      await opener.hover()
      const times = await sample(11, async () => {
        const time = await busyTime(page, async () => {
          await page.mouse.down({ button })
          await page.mouse.up({ button })
        })
        // Outside the measured part, the popover has to appear and be gone again. Otherwise the
        // next press would meet one that is still open.
        await page.locator('[data-popover]').waitFor()
        await page.keyboard.press('Escape')
        await page.locator('[data-popover]').waitFor({ state: 'detached' })
        return time
      })
      holdTo(name, times, OPENED_MS)
    }
  })
})

test(`a schema of ${TABLES} tables`, async () => {
  const database = await createPostgresDatabase('postgres18')
  // A `DO` block is one transaction and keeps a lock on each table that it creates until it ends,
  // so 5,000 in one block could exhaust the server's lock table. The blocks cover 0 to 499, 500 to
  // 999 and so on up to 4,999.
  for (let first = 0; first < TABLES; first += 500) {
    await runOnPostgres(
      'postgres18',
      database,
      `DO $$ BEGIN FOR n IN ${first}..${first + 499} LOOP
         EXECUTE format('CREATE TABLE customer_orders_%s (id int, a int, b date, c bool, d int)', n);
       END LOOP; END $$`,
    )
  }
  const first = await startWithSaved(database)
  holdTo('The longest halt while connecting', [await longestHalt(first)], 200)
  await first.quit()

  // A second start, since the first has already connected and its tree is there.
  const app = await startWithSaved(database)
  const { page } = app
  await page.getByRole('main').getByText('Shop').hover()
  const click = () => page.mouse.down().then(() => page.mouse.up())
  const untilTree = await timeUntilShown(page, click, { selector: '[role="treeitem"]' })
  holdTo('From the click on the connection to its tree', [untilTree], 1_000)
  await page.locator('[aria-label^="Reload schema"]:enabled').waitFor() // the columns are here too
  await page.locator('.monaco-editor').waitFor()

  // The wheel acts on what is under the pointer, so the pointer has to be over the tree first.
  await page.getByRole('tree').hover()
  const scrolls = await sample(21, () => busyTime(page, () => page.mouse.wheel(0, 120)))
  holdTo('A turn of the wheel in the tree', scrolls, UNNOTICED_MS)
  await page.getByLabel('Search tables').focus()
  const search = 'cusord_4711'
  // `sample` passes the number of the run, which picks the character: eleven runs type the eleven
  // characters of the search, each measured on its own.
  const keys = await sample(search.length, (at) =>
    busyTime(page, () => page.keyboard.press(search.charAt(at))),
  )
  holdTo('A key in its search', keys, UNNOTICED_MS)
  await app.quit()
})

/**
 * Measures without an attached test: for that, the page copies each message of its socket, which halts it
 * too.
 */
async function longestHalt(app: RunningApplication): Promise<number> {
  const shop = app.page.getByRole('main').getByText('Shop')
  await shop.evaluate((row: HTMLElement) => {
    // The marks stay in the page's own performance timeline, so that they can be read once the
    // test is attached again.
    new PerformanceObserver((tasks) => {
      for (const { duration } of tasks.getEntries()) performance.mark('halt', { detail: duration })
    }).observe({ type: 'longtask' })
    // The delay lets the test detach before the connection begins.
    setTimeout(() => row.click(), 500)
  })
  // This detaches only; the application keeps running. The five seconds below include the half
  // second before the click.
  await app.page.context().browser()?.close()
  await pause(5_000)
  await app.attachAgain()
  await app.page.locator('[aria-label^="Reload schema"]:enabled').waitFor()
  await app.page.locator('.monaco-editor').waitFor()
  const halts = await app.page.evaluate(() =>
    performance.getEntriesByName('halt').map((mark) => Number((mark as PerformanceMark).detail)),
  )
  // Browsers report only tasks longer than 50 ms as long, so 0 means that there was no halt above
  // that.
  return Math.max(0, ...halts)
}

/** On the home screen, which lists the database as "Shop". */
async function startWithSaved(database: string): Promise<RunningApplication> {
  const shop = { ...postgresConfig('postgres18', database), id: 'shop', name: 'Shop' }
  // The first start only saves the connection. The second uses the same data folder and so begins
  // with the connection already in its list.
  const first = await startApplication()
  await first.page.evaluate((config) => ketrel.vault.save(config), shop)
  await first.quit()
  return startApplication(first.dataFolder)
}
