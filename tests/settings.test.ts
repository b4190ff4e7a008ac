// What is chosen in the settings shows at once, is told when it could not be kept, and is there after a
// restart.
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { shellScreen } from './support/shell-screen'

/**
 * The restart test puts a second application in this variable, and the last hook quits whichever
 * one is there.
 */
let app: RunningApplication

beforeAll(async () => {
  app = await startApplication()
  await app.page.getByRole('button', { name: 'Connect', exact: true }).waitFor()
})
afterAll(() => app?.quit())

const section = (name: string) =>
  app.page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name })
const box = (name: string) => app.page.getByRole('checkbox', { name })
const list = (name: string) => app.page.getByRole('combobox', { name })
/**
 * The theme and the row style are classes of the root element, so this string shows what is in
 * effect.
 */
const look = () => app.page.locator('html').getAttribute('class')

/**
 * Picks an entry and waits until the closed list shows it. The comparison is exact, so the two
 * spaces in “Semicolon  ;” count.
 */
async function choose(name: string, option: string) {
  await list(name).click()
  await app.page.getByRole('option', { name: option }).click()
  await expect.poll(() => list(name).textContent()).toBe(option)
}

test('choices take effect at once', async () => {
  await app.page.keyboard.press('Control+Comma')
  // The focus arrives a moment after the settings open, so it is polled for.
  const hasFocus = () => section('General').evaluate((row) => row === document.activeElement)
  await expect.poll(hasFocus).toBe(true)

  await section('Fonts & themes').click()
  await app.page.getByRole('tab', { name: 'Dark' }).click()
  await expect.poll(look).toMatch(/\bdark\b/)
  await choose('Palette', 'Nord')
  await choose('Interface font', 'Outfit')
  // Read once and without waiting: the class has to be there by the time the list shows the
  // choice.
  expect(await look()).toMatch(/\btheme-nord\b/)
  const font = await app.page.locator('body').evaluate((body) => getComputedStyle(body).fontFamily)
  // A computed font family may come with or without quotes, and only the first name in it matters.
  expect(font).toMatch(/^"?Outfit/)

  // A search first shows the first section with a match. Choosing another section ends it.
  const search = app.page.getByRole('searchbox', { name: 'Search settings' })
  // The blanks around the word must not keep it from matching.
  await search.fill(' CSV ')
  await box('Alternate row colours').click()
  // The class marks the absence of stripes: the click turned the alternate colours off.
  await expect.poll(look).toMatch(/\bplain-rows\b/)
  await choose('Delimiter', 'Semicolon  ;')
  await box('First line has column names').click()
  await search.fill('no such thing')
  await app.page.getByText('Nothing matches "no such thing".').waitFor()
  await search.fill('')
  // With the search empty again, the section chosen before it is back, and Palette is in that
  // section.
  await list('Palette').waitFor()

  await section('Editor').click()
  await choose('Font size', '18 px')
  await choose('Row limit', '1,000 rows')
  // One after the other, faster than each can be stored.
  await app.page.getByRole('list', { name: 'Rules' }).evaluate((rules) => {
    // Both clicks happen in one go inside the page, before any answer about the first can arrive.
    // If the second were stored from an older state, it would undo the first, and the restart
    // below would show that.
    for (const rule of [...rules.querySelectorAll('button')].slice(0, 2)) rule.click()
  })
  await expect.poll(() => box('CREATE INDEX').isChecked()).toBe(false)
})

test('they are there after a restart', async () => {
  // The first application has to end before another one opens the same data folder.
  await app.quit()
  app = await startApplication(app.dataFolder)
  await app.page.getByRole('button', { name: 'Connect', exact: true }).waitFor()
  // There is no polling here: the theme must already be in place when the page is ready. The order
  // of the classes does not matter.
  expect((await look())?.split(' ')).toEqual(expect.arrayContaining(['dark', 'theme-nord']))
  await app.page.keyboard.press('Control+Comma')
  await section('Editor').click()
  await expect.poll(() => list('Font size').textContent()).toBe('18 px')
  await expect.poll(() => list('Row limit').textContent()).toBe('1,000 rows')
  // The first two rules were clicked off in quick succession and both must have been kept. The
  // third was never touched and stays on.
  await expect.poll(() => box('CREATE INDEX').isChecked()).toBe(false)
  await expect.poll(() => box('Unique index').isChecked()).toBe(false)
  await expect.poll(() => box('DROP INDEX').isChecked()).toBe(true)
  await section('Table & grid').click()
  await expect.poll(() => box('Alternate row colours').isChecked()).toBe(false)
  await expect.poll(() => list('Delimiter').textContent()).toBe('Semicolon  ;')
  await expect.poll(() => box('First line has column names').isChecked()).toBe(false)
})

test('what cannot be stored is not shown as chosen, and the reason stands below it', async () => {
  const file = new Database(join(app.dataFolder, 'ketrel.db'))
  try {
    // A trigger is stored in the database file, so it also acts on the application's own
    // connection. It makes each insert into `settings` fail with this message.
    file.exec(`CREATE TRIGGER full BEFORE INSERT ON settings
      BEGIN SELECT RAISE(ABORT, 'The disk is full.'); END`)
    await section('General').click()
    await box('Retry automatically').click()
    const settings = app.page.getByRole('region', { name: 'Settings' }) // a toast says it for a moment
    const reason = settings.getByText('The disk is full.')
    await reason.waitFor()
    // The box was on, and since the change could not be stored it must be on again.
    await expect.poll(() => box('Retry automatically').isChecked()).toBe(true)
    // The message already stands below the setting, so no toast may be left to repeat it.
    await expect.poll(() => app.page.locator('[data-toasts]').textContent()).toBe('')

    await section('Table & grid').click()
    await box('First line has column names').click() // one field of a record
    await reason.waitFor()
    // This box has been off since the first test and must go back to off.
    await expect.poll(() => box('First line has column names').isChecked()).toBe(false)
    await section('General').click()
    await box('Retry automatically').click()
    await reason.waitFor()

    // This change cannot be stored either, but it is not made in the settings, so its reason
    // appears as a toast.
    await app.page.keyboard.press('Control+b')
    const toasts = app.page.locator('[data-toasts]')
    await toasts.getByText('The disk is full.').waitFor()
    await app.page.keyboard.press('Control+/')
    const dialog = app.page.getByRole('dialog')
    await dialog.waitFor()
    expect(await toasts.textContent()).toBe('') // it stays in the bar, and covers nothing of the dialog
    const screen = await shellScreen(app.page)
    await screen.click('menuitem View')
    await screen.click('menuitem Toggle Sidebar')
    await toasts.getByText('The disk is full.').waitFor()
    await toasts.locator('button').click()
    await expect.poll(() => toasts.textContent()).toBe('')
    expect(await dialog.getAttribute('data-state')).toBe('open') // to dismiss one closes nothing else
    await app.page.keyboard.press('Escape')

    // Once storing works again, the same click takes effect and the reason below the box goes
    // away.
    file.exec('DROP TRIGGER full')
    await box('Retry automatically').click()
    await reason.waitFor({ state: 'detached' })
    await expect.poll(() => box('Retry automatically').isChecked()).toBe(false)
  } finally {
    // Also reached when an expectation fails, so that the connection to the file does not stay
    // open.
    file.close()
  }
})
