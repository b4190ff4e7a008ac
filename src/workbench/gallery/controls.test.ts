// The controls as a user meets them: in a real browser, with the pointer and the keyboard.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { build, preview, type PreviewServer } from 'vite'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { findBrowser } from '../../desktop/browser/find-browser'

/**
 * Both are built, because the last test goes from the gallery to the start page of the same
 * server.
 */
const pages = ['src/workbench/gallery.html', 'src/workbench/index.html']
let server: PreviewServer
let browser: Browser
let page: Page
/**
 * Uncaught errors of the page under test. They do not fail a test by themselves; `afterEach` looks
 * at them.
 */
const pageErrors: string[] = []
/**
 * A new folder for each run, so that two runs at once do not overwrite each other's build.
 */
const outDir = mkdtempSync(join(tmpdir(), 'ketrel-gallery-'))

// Runs once for all tests, in a fixed order: the server hands out what the build has written to
// `outDir`.
beforeAll(async () => {
  await build({
    configFile: 'vite.config.ts',
    logLevel: 'error',
    build: { outDir, minify: false, rolldownOptions: { input: pages } },
  })
  // Port 0 lets the system choose a free one, so addresses must be read from `resolvedUrls`. The
  // config file is not loaded here, which is why `outDir` is given again.
  server = await preview({
    configFile: false,
    build: { outDir },
    preview: { port: 0, host: '127.0.0.1' },
    logLevel: 'error',
  })
  // Chromium does not start as root with its sandbox on, hence the flag for user 0. Windows has no
  // `getuid`, and there the `?.` leads to no flag.
  browser = await chromium.launch({
    executablePath: (await findBrowser(process.env, process.platform)).program,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
})

// If `beforeAll` failed half way, the browser or the server may be unset; the `?.` lets the folder
// be removed even then.
afterAll(async () => {
  await browser?.close()
  await server?.close()
  rmSync(outDir, { recursive: true, force: true })
})

// Each page made this way has a browser context of its own, so nothing stored by one test reaches
// the next. A width of 1440 is enough for the three columns of the controls sheet.
beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  page.on('pageerror', (error) => pageErrors.push(error.message))
})

afterEach(async () => {
  await page.close()
  // `splice(0)` empties the list as it reads it, or the errors of one test would fail the
  // following ones too.
  expect(pageErrors.splice(0)).toEqual([])
})

const open = (path: string) => page.goto(new URL(path, server.resolvedUrls!.local[0]).href)
const controls = () => open('/gallery.html')
/** Time passes only when the test says so: `page.clock.runFor(200)`. */
const controlsWithoutTime = async () => {
  // The clock has to be in place before the page loads, so that its scripts never get hold of the
  // real timers. It starts at 0 because `pauseAt` can only go forward, here to one minute, where
  // time stands still.
  await page.clock.install({ time: 0 })
  await controls()
  await page.clock.pauseAt(60_000)
}
const overlays = () => open('/gallery.html?sheet=2')
/**
 * Gives the text inside the focused element. An input has none, so tests about fields ask in
 * another way.
 */
const focused = () => page.evaluate(() => document.activeElement?.textContent ?? '')

describe('tooltips', () => {
  const bubble = () => page.getByRole('tooltip')

  test('come after a moment, at once beside a neighbour, and give the title back', async () => {
    await controlsWithoutTime()
    const sidebar = page.getByRole('button', { name: 'Hide left sidebar' })
    await sidebar.hover()
    // Nothing may show after 300 ms, and the bubble must be there after 500.
    await page.clock.runFor(300)
    expect(await bubble().count()).toBe(0)
    await page.clock.runFor(200)
    await bubble().waitFor()
    expect(await bubble().textContent()).toBe('Hide left sidebarCtrl+B')
    expect(await bubble().locator('kbd').textContent()).toBe('Ctrl+B')
    expect(await sidebar.getAttribute('title')).toBeNull() // or the browser would show one more

    // With one bubble already open, 50 ms are enough for the neighbour.
    await page.getByRole('button', { name: 'Discard pending changes' }).hover()
    await page.clock.runFor(50)
    await expect.poll(() => bubble().textContent()).toBe('Discard pending changes')
    expect(await sidebar.getAttribute('title')).toBe('Hide left sidebar (Ctrl+B)')
  })

  test('explain a disabled button, and stay away from one that was pressed', async () => {
    await controlsWithoutTime()
    await page.getByRole('button', { name: 'Export' }).hover()
    await page.clock.runFor(500)
    await expect.poll(() => bubble().textContent()).toBe('Nothing to export yet')

    const pressed = page.getByRole('button', { name: 'Columns' }).last()
    await pressed.click()
    // Goes to another spot on the button, so that the pointer really moves after the click.
    await pressed.hover({ position: { x: 3, y: 3 } })
    await page.clock.runFor(600)
    expect(await bubble().count()).toBe(0)
  })
})

describe('dialogs', () => {
  test('focus the first text field, and give the focus back', async () => {
    await overlays()
    await page.getByRole('button', { name: 'Open a form' }).click()
    await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT')
    await page.keyboard.press('Escape')
    await expect.poll(focused).toBe('Open a form')
  })

  test('a menu row opens a question: Cancel has the focus, then the button of the menu', async () => {
    await overlays()
    await page.getByRole('button', { name: 'Menu', exact: true }).press('Enter')
    await expect.poll(focused).toBe('Open')
    await page.keyboard.press('ArrowUp') // round the end, to the last row
    await expect.poll(focused).toBe('Drop…')
    await page.keyboard.press('ArrowUp') // past a disabled row
    await expect.poll(focused).toBe('Size')
    await page.keyboard.press('End')
    await expect.poll(focused).toBe('Drop…')
    await page.keyboard.press('Enter')
    await page.getByRole('dialog', { name: 'Run destructive query on production?' }).waitFor()
    await expect.poll(focused).toBe('Cancel')
    await page.keyboard.press('Escape')
    await expect.poll(focused).toBe('Menu')
  })
})

test('the menu of a right click opens at the pointer, moves, and gives the focus back', async () => {
  await overlays()
  const message = page.getByText('HINT: Perhaps you meant')
  const menu = page.getByRole('menu', { name: 'Message' })
  const place = (await message.boundingBox())!
  await message.click()
  for (const x of [40, 120]) {
    // The second round finds the menu still open and expects it to move 80 px to the right.
    await message.click({ button: 'right', position: { x, y: 20 } })
    await expect.poll(async () => (await menu.boundingBox())?.x).toBe(place.x + x)
  }
  // A row that switches an option leaves the menu open; the Copy row after it closes it.
  await page.getByRole('menuitemradio', { name: 'Wrap lines' }).click()
  expect(await menu.isVisible()).toBe(true)
  await page.getByRole('menuitem', { name: 'Copy', exact: true }).click()
  await menu.waitFor({ state: 'detached' })
  await expect.poll(focused).toContain('HINT')
})

test('segments take arrow keys, skip what is disabled and go round the ends', async () => {
  await controls()
  const chosen = () =>
    page.getByRole('tablist', { name: 'Result' }).locator('[aria-selected=true]').textContent()
  await page.getByRole('tablist', { name: 'Result' }).getByRole('tab', { name: 'Data' }).focus()
  // Chart, the last segment, is disabled. So the second step right comes round to Data, the step
  // left from there goes back over the end to Message, and End stops at Message too.
  for (const [key, expected] of [
    ['ArrowRight', 'Message'],
    ['ArrowRight', 'Data'],
    ['ArrowLeft', 'Message'],
    ['Home', 'Data'],
    ['End', 'Message'],
  ] as const) {
    await page.keyboard.press(key)
    // The key is part of the comparison so that a failure tells which step went wrong.
    expect([key, await chosen(), await focused()]).toEqual([key, expected, expected])
  }
})

test('a choice gives the focus back to its field, unless another one has it by then', async () => {
  await controlsWithoutTime()
  const choice = page.getByRole('combobox', { name: 'TLS' })
  const other = page.getByRole('textbox').first()
  // In the first round nothing else takes the focus, so it returns to the list. In the second
  // another field takes it after the options are gone but before time goes on, and must keep it.
  for (const goesOn of [false, true]) {
    await choice.click()
    await page.clock.runFor(100)
    await page.getByRole('option', { name: 'Require' }).click()
    await page.getByRole('option', { name: 'Require' }).waitFor({ state: 'detached' })
    if (goesOn) await other.focus()
    await page.clock.runFor(100)
    await (goesOn ? other : choice).and(page.locator(':focus')).waitFor()
  }
})

test('a field that stores itself does so once for each text, and tries a refused one again', async () => {
  await controlsWithoutTime()
  const field = page.getByLabel('API key')
  const stored = () => page.getByText(/^Stored:/).textContent()
  await field.fill('k')
  await page.clock.runFor(200)
  await field.fill('key')
  await page.clock.runFor(200)
  // 400 ms have passed, but only 200 since the last change. The next 100 complete the wait, and
  // "k" is never stored.
  expect(await stored()).toBe('Stored: ')
  await page.clock.runFor(100)
  await expect.poll(stored).toBe('Stored: key')

  await field.fill('key2')
  await field.blur() // does not wait
  // Long enough for a leftover timer to store "key2" a second time, which must not happen.
  await page.clock.runFor(1_000)
  await expect.poll(stored).toBe('Stored: key, key2')

  await field.fill('wrong')
  await page.clock.runFor(300)
  await expect.poll(stored).toBe('Stored: key, key2, wrong')
  await field.blur()
  await expect.poll(stored).toBe('Stored: key, key2, wrong, wrong')
})

test('a table of 5,000 rows draws those in sight and follows the keyboard', async () => {
  await controls()
  const table = page.getByRole('grid', { name: 'Unused indexes' })
  const rows = () => table.locator('tbody tr[role=row]').count()
  const selected = () => table.locator('[aria-selected=true]')
  // The top 26 px of the area belong to the header, so a row beneath it does not count as seen.
  const isInSight = () =>
    selected().evaluate((row) => {
      const area = row.closest('[role=grid]')!.getBoundingClientRect()
      const { top, bottom } = row.getBoundingClientRect()
      return top >= area.top + 26 && bottom <= area.bottom
    })
  await table.focus()
  expect(await rows()).toBeLessThan(60)
  const wholeHeight = await table.evaluate((area) => area.scrollHeight)
  // The header and 5,000 rows of 24 px make 120,026 px, though fewer than 60 rows are drawn.
  expect(wholeHeight).toBe(26 + 5000 * 24)

  for (const [key, number] of [
    ['End', '5,000'],
    ['ArrowDown', '5,000'],
    ['ArrowUp', '4,999'],
    ['Home', '1'],
    ['ArrowDown', '2'],
  ] as const) {
    await page.keyboard.press(key)
    await expect.poll(() => selected().getByRole('rowheader').textContent()).toBe(number)
    await expect.poll(isInSight).toBe(true)
    expect(await table.getAttribute('aria-activedescendant')).toBe(
      await selected().getAttribute('id'),
    )
  }
  expect(await rows()).toBeLessThan(60)
  expect(await table.evaluate((area) => area.scrollHeight)).toBe(wholeHeight)
})

test('a panel is resized with the pointer and with the keys', async () => {
  await overlays()
  const handle = page.getByRole('separator', { name: 'Resize panel' })
  const width = async () => Number(await handle.getAttribute('aria-valuenow'))
  const before = await width()
  const box = (await handle.boundingBox())!
  await page.mouse.move(box.x + 3, box.y + 10)
  await page.mouse.down()
  await page.mouse.move(box.x + 43, box.y + 10, { steps: 4 })
  await page.mouse.up()
  await page.mouse.move(box.x + 90, box.y + 10) // after the release: nothing more
  // The pointer went from 3 to 43 px with the button down, which makes 40. The arrow key then
  // takes 8 off, leaving 32.
  await expect.poll(width).toBe(before + 40)
  await handle.press('ArrowLeft')
  await expect.poll(width).toBe(before + 32)
})

test('a view that fails to draw gives way to the crash screen, until it is tried again', async () => {
  await overlays()
  await page.getByRole('button', { name: 'Break the page' }).click()
  await page.getByRole('heading', { name: 'Something broke.' }).waitFor()
  expect(await page.getByText('column is undefined').first().isVisible()).toBe(true)
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('button', { name: 'Break the page' }).waitFor()
})

test('the colours and fonts of the last time are there before the first script of the page', async () => {
  await open('/gallery.html?dark&theme=nord')
  await page.getByRole('heading', { name: 'Controls' }).waitFor()
  // The scripts stay pending for good, so the class found below cannot come from them.
  await page.route('**/assets/*.js', () => undefined) // never answered
  // Waits only for the answer to begin, as the load event would never come.
  await page.goto(server.resolvedUrls!.local[0]!, { waitUntil: 'commit' })
  await expect
    .poll(() => page.evaluate(() => document.documentElement.className))
    .toBe('dark theme-nord')
})
