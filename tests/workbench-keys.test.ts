// Every key reaches the workbench before the browser that draws its window. The browser must not act on
// those that the workbench leaves alone either.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { servers } from './support/servers'

/**
 * One application serves all four tests, which run in order and build on each other: the second
 * makes the connection, and the third and fourth count on the tabs that were left open.
 */
let ketrel: RunningApplication

beforeAll(async () => {
  ketrel = await startApplication()
})
afterAll(() => ketrel.quit())

test('no key closes, reloads or leaves the page', async () => {
  const { page } = ketrel
  await page.getByRole('button', { name: 'Connect', exact: true }).waitFor()
  // The mark lives on the global object of this document. A reload or a step back would bring a
  // fresh global object without it.
  await page.evaluate(() => Object.assign(globalThis, { sameDocument: true }))
  await ketrel.pressKeys('ctrl+w', 'ctrl+r', 'F5', 'ctrl+t', 'ctrl+n', 'ctrl+s', 'ctrl+o', 'ctrl+p')
  await ketrel.pressKeys('ctrl+f', 'ctrl+plus', 'alt+Left')

  // The keys of the workbench itself must still work after those above. Searching for “dry run”
  // has to leave a single shortcut in the list.
  await ketrel.pressKeys('ctrl+slash')
  const sheet = page.getByRole('dialog', { name: 'Keyboard shortcuts' })
  await sheet.getByRole('searchbox').fill('dry run')
  await expect.poll(() => sheet.locator('kbd').allTextContents()).toEqual(['Ctrl+Alt+Enter'])
  await ketrel.pressKeys('Escape')
  await sheet.waitFor({ state: 'detached' })

  // Settings cover the form for a while, and the host typed so far must be there again after
  // Escape.
  await page.getByLabel('Host').fill('half-typed')
  await ketrel.pressKeys('ctrl+comma')
  await page.getByRole('navigation', { name: 'Settings sections' }).waitFor()
  await ketrel.pressKeys('Escape')
  await expect.poll(() => page.getByLabel('Host').inputValue()).toBe('half-typed')

  // Runs inside the page. A pixel ratio other than 1 would mean that Ctrl and plus had zoomed the
  // whole page.
  const here = () => ['sameDocument' in globalThis, devicePixelRatio]
  expect(await page.evaluate(here)).toEqual([true, 1])
  expect(page.context().pages()).toHaveLength(1)
})

test('tabs and screens answer to the keyboard, in the editor too', async () => {
  const { page } = ketrel
  const { host, port, password } = servers.postgres18
  await page.getByLabel('Host').fill(host)
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Password').fill(password)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()

  const tabs = page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab')
  // Counts from 0, so Ctrl+1 gives 0. With no tab selected it is -1, and the polls go on asking.
  const chosen = () =>
    tabs.evaluateAll((all) => all.findIndex((tab) => tab.ariaSelected === 'true'))
  // The focus goes into the editor first, since it has key bindings of its own that could take
  // these keys.
  await page.locator('.monaco-editor').first().click()
  await ketrel.pressKeys('ctrl+t', 'ctrl+t')
  await expect.poll(() => tabs.count()).toBe(3)
  await ketrel.pressKeys('ctrl+1')
  await expect.poll(chosen).toBe(0)
  // From the first tab the step to the left goes round the end, to index 2 of the three tabs.
  await ketrel.pressKeys('ctrl+shift+bracketleft')
  await expect.poll(chosen).toBe(2)
  // Alt with the wheel scrolls faster, and does not mean the menu bar, which would keep the next key.
  await page.keyboard.down('Alt')
  await page.mouse.wheel(0, 100)
  await page.keyboard.up('Alt')
  await ketrel.pressKeys('ctrl+w')
  await expect.poll(() => tabs.count()).toBe(2)

  // The minus sign of a French keyboard is on the key of the 6.
  const fontSize = () =>
    page
      .locator('.view-line')
      .first()
      .evaluate((line) => getComputedStyle(line).fontSize)
  // The modifier 2 is Ctrl in the DevTools protocol. The code names the place of the key and would
  // read as Ctrl+6; the character alone tells that a smaller font is meant.
  const minus = { key: '-', code: 'Digit6', windowsVirtualKeyCode: 54, modifiers: 2 }
  // Playwright's own keyboard has a US layout, where the minus is on another key, so the event is
  // put together by hand.
  const devTools = await page.context().newCDPSession(page)
  await page.locator('.monaco-editor').first().click()
  await devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...minus })
  await devTools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...minus })
  await expect.poll(fontSize).toBe('12px')
  await ketrel.pressKeys('ctrl+0')

  await ketrel.pressKeys('ctrl+comma')
  // Settings take the place of the tab strip. Waiting until it has gone keeps the count below from
  // passing before they opened.
  await tabs.first().waitFor({ state: 'detached' })
  await ketrel.pressKeys('Escape')
  await expect.poll(() => tabs.count()).toBe(2)
})

test('among many tabs one is found with the keys, and run from the strip', async () => {
  const { page } = ketrel
  // The locator is looked up anew at each use, so it follows the selection.
  const shown = page
    .getByRole('tablist', { name: 'Open tabs' })
    .getByRole('tab', { selected: true })
  await page.locator('.monaco-editor').click()
  // Two tabs are left from the test before, and 28 more make the 30 that the button below is named
  // after.
  for (let count = 2; count < 30; count++) await page.keyboard.press('Control+t')
  // The words are joined by the server, so “the last one” can stand in the grid only if this query
  // ran.
  await page.keyboard.insertText(`select 'the last' || ' one'`)
  await page.keyboard.press('Control+1')
  await expect.poll(() => shown.innerText()).toBe('query-1.sql')

  await page.getByRole('button', { name: '30', exact: true }).press('Enter')
  await page.keyboard.press('ArrowUp') // round the end, to a row that was not drawn yet
  await page.getByRole('option', { name: 'query-30.sql' }).waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => shown.innerText()).toBe('query-30.sql')

  await page.getByRole('listbox').waitFor({ state: 'detached' })
  // The key is pressed on the tab, not in the editor, and must run the query of that tab all the
  // same.
  await shown.press('Control+Enter')
  await page.getByRole('grid').getByText('the last one').waitFor()
})

test('keys that follow at once when a field or a dialog has gone are not lost', async () => {
  const { page } = ketrel
  // All at once, so that no frame is drawn between two of them.
  const burst = (...keys: string[]) => Promise.all(keys.map((key) => page.keyboard.press(key)))
  const editor = page.locator('.monaco-editor .view-lines')
  const tab = (name: string) => page.getByRole('tab', { name })
  await editor.click()
  await page.keyboard.press('Control+t')
  await page.keyboard.insertText('ab')
  await tab('query-31.sql').press('F2')
  await page.getByRole('textbox', { name: 'Title' }).waitFor()
  // The cursor stands behind “ab”. The arrow moves it between the letters and x makes “axb”; with
  // the arrow lost it would be “abx”, with x lost “ab”.
  await burst('Escape', 'ArrowLeft', 'x')
  await expect.poll(() => editor.innerText()).toBe('axb')

  await tab('query-31.sql').press('Control+/')
  await page.getByRole('dialog', { name: 'Keyboard shortcuts' }).getByRole('searchbox').waitFor()
  // The dialog was opened from a tab, so the arrow has to find the focus back on the strip, where
  // it selects the neighbour on the left.
  await burst('Escape', 'ArrowLeft')
  await expect.poll(() => tab('query-30.sql').getAttribute('aria-selected')).toBe('true')
})
