// The display ends, as it does with the user's session, while Ketrel still asks whether it may close.
import { expect, test } from 'vitest'
import { newDataFolder, startApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { startDisplay } from './support/display'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { shellScreen } from './support/shell-screen'

test('Ketrel ends with the display, and the next start has the work', async () => {
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE notes (id int PRIMARY KEY, name text);
     INSERT INTO notes VALUES (1, 'old')`,
  )
  const dataFolder = newDataFolder()
  const display = await startDisplay()
  const app = await startApplication(dataFolder, { DISPLAY: display.name })
  const { page } = app
  await connectInWindow(page, database)
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('notes')
  await page.keyboard.press('Enter')
  const name = page.getByRole('grid', { name: 'notes rows' }).getByRole('gridcell').nth(1)
  await name.waitFor()
  const safeMode = page.getByRole('button', { name: 'Click to allow edits.' })
  if (await safeMode.isVisible()) await safeMode.click()
  await name.click()
  await page.keyboard.type('new')
  await page.keyboard.press('Enter')
  const screen = await shellScreen(page)
  await page.keyboard.press('Control+q')
  await screen.shows('button Discard and close')
  display.end()
  expect(await app.ended).toBe(0)

  const next = await startApplication(dataFolder)
  await next.page.getByRole('status').getByText('1 unsaved edit').waitFor()
  await next.quit()
})
