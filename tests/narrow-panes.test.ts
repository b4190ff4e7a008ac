// In the halves of a small window every button below the editor and below the rows stays within reach.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication

const pane = (side: 'Left' | 'Right') => app.page.getByRole('region', { name: `${side} pane` })

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    'CREATE TABLE notes (id int PRIMARY KEY); INSERT INTO notes SELECT generate_series(1, 500)',
  )
  app = await startApplication()
  const { page } = app
  await page.setViewportSize({ width: 960, height: 600 })
  await connectInWindow(page, database)
  const notes = page.getByRole('treeitem', { name: /notes/ })
  await notes.waitFor()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.insertText('select * from notes')
  await page.getByRole('button', { name: /^Run( Ctrl|$)/ }).click()
  await page.getByRole('button', { name: 'Next page' }).waitFor()
  await notes.dblclick()
  await page.getByRole('tablist', { name: 'Table view' }).waitFor()
  await page.getByRole('button', { name: 'Click to allow edits.' }).click()
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog').getByRole('combobox').fill('Split Pane Right')
  await page.getByRole('option', { name: /^Split pane right/i }).click()
  await pane('Right').getByRole('button', { name: 'Delete row' }).waitFor()
  await pane('Right').getByRole('button', { name: 'Next page' }).waitFor()
})
afterAll(() => app?.quit())

/** Returns the names of the buttons that are cut off or covered. */
function buttonsOutOfReach(): Promise<(string | null)[]> {
  const bars = '[role="toolbar"][aria-label="Editor"], div:has(> div > [aria-label$=" view"])'
  return app.page.locator(`:is(${bars}) button:visible`).evaluateAll((buttons) => {
    if (buttons.length === 0) return ['no buttons']
    return buttons
      .filter((button) => {
        const { left, right, top, height } = button.getBoundingClientRect()
        const edges = [left + 1, right - 1].map((x) =>
          document.elementFromPoint(x, top + height / 2),
        )
        return !edges.every((element) => button.contains(element))
      })
      .map((button) => button.ariaLabel ?? button.textContent)
  })
}

test.each([960, 1_140, 1_300, 1_440])('in a window %i wide', async (width) => {
  await app.page.setViewportSize({ width, height: 600 })
  await expect.poll(buttonsOutOfReach).toEqual([])
})

test('the tools that have no room work from behind one button, until there is room', async () => {
  const { page } = app
  await page.setViewportSize({ width: 960, height: 600 })
  await pane('Right').getByRole('button', { name: 'Result tools' }).click()
  const tools = page.getByRole('dialog', { name: 'Result tools' })
  await tools.getByRole('button', { name: 'Sort' }).click()
  await page.getByRole('dialog', { name: 'Sort' }).getByRole('option', { name: /^id/ }).click()
  await tools.getByRole('button', { name: 'Sort', pressed: true }).waitFor()
  await page.setViewportSize({ width: 1_440, height: 600 })
  await tools.waitFor({ state: 'detached' })
  await pane('Right').getByRole('button', { name: 'Sort', pressed: true }).waitFor()
})

test('a sum of selected cells can be read beside the buttons for rows', async () => {
  const { page } = app
  await page.setViewportSize({ width: 2_200, height: 600 })
  await pane('Right').getByRole('gridcell', { name: '2', exact: true }).click()
  await page.keyboard.press('Shift+ArrowDown')
  const sum = pane('Right').getByText('count 2 · sum 5 · avg 2.5')
  await expect.poll(() => sum.evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0)
})
