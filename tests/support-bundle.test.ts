// Somebody gathers what helps to find a fault, reads it, and saves just that.
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { newDataFolder, startApplication } from './support/application'
import { shellScreen } from './support/shell-screen'

test('a support bundle is read first and then saved as it was shown', async () => {
  const app = await startApplication()
  // Registered right after the start, so the application also quits when a later expectation
  // fails.
  onTestFinished(() => app.quit())
  const { page } = app
  await page.getByRole('button', { name: 'Connect', exact: true }).waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('support bundle')
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Create support bundle' })
  await dialog.getByRole('button', { name: 'system.json' }).click()
  const text = dialog.getByRole('textbox')
  await expect.poll(() => text.inputValue()).toContain('"version": "3.1.0"')
  await dialog.getByRole('checkbox').click()
  await dialog.getByRole('button', { name: 'README.txt' }).click()
  await expect.poll(() => text.inputValue()).toContain('replaced with placeholders')

  const save = dialog.getByRole('button', { name: 'Save as zip…' })
  await save.click()
  // A new folder, so no file of that name exists and no question about replacing it can come up.
  const file = join(newDataFolder(), 'bundle.zip')
  const screen = await shellScreen(page)
  // The file chooser is not part of the page, so it is watched through the screen. Typing before
  // it is open would send the keys to the dialog instead.
  await screen.shows('listbox Files')
  // Selects the suggested name so that the full path replaces it.
  await screen.press('Control+a')
  await page.keyboard.type(file)
  await screen.press('Enter')
  await dialog.getByText(`Saved to ${file}`).waitFor()
  // The focus has to return to the button that opened the chooser.
  await expect.poll(() => save.evaluate((button) => button === document.activeElement)).toBe(true)
  // Python reads the archive independently of the application. The pattern also fixes the order of
  // the four names, and `[^]` matches across lines.
  const names = execFileSync('python3', ['-m', 'zipfile', '-l', file], { encoding: 'utf8' })
  expect(names).toMatch(/README\.txt[^]*connections\.json[^]*logs\/main\.log[^]*errors\.txt/)
})
