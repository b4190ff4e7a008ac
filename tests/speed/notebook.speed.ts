// Typing in a notebook of 50 cells that have all been run. The browser arranges whatever is drawn anew at each key.
import { test } from 'vitest'
import { startApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { busyTime, holdTo, sample } from '../support/measure'
import { createPostgresDatabase } from '../support/servers'

const CELLS = 50

// The cells are run one after another and stay on the page with their results, so the key is
// measured against a fully drawn notebook.
test('a key in a notebook', async () => {
  const app = await startApplication()
  const { page } = app
  await connectInWindow(page, await createPostgresDatabase('postgres18'))
  await page.getByRole('treeitem').first().waitFor()
  // The draft is put into local storage before the notebook opens, which then starts with 50 SQL
  // cells that nobody had to type.
  await page.evaluate((count) => {
    const content = "select i, i * 2 as twice, 'name ' || i as name from generate_series(1, 100) i"
    const cells = Array.from({ length: count }, (_, n) => ({ id: `${n}`, kind: 'sql', content }))
    localStorage.setItem('ketrel:notebook:draft', JSON.stringify(cells))
  }, CELLS)
  await page.keyboard.press('Control+Shift+N')
  const notebook = page.getByRole('dialog', { name: 'Notebook' })
  // Labels count from 1 but nth from 0: after cell 3 has been run, the third notice, nth(2), has
  // to appear. The loop thus goes on only when there are as many results as cells run.
  for (let number = 1; number <= CELLS; number++) {
    await notebook.getByLabel(`Cell ${number} (SQL)`).press('Control+Enter')
    await notebook
      .getByText('Showing first 50 of 100 rows.')
      .nth(number - 1)
      .waitFor()
  }
  // Cell 25 lies in the middle, with drawn results both above and below it.
  await notebook.getByLabel('Cell 25 (SQL)').focus()
  const times = await sample(20, () => busyTime(page, () => page.keyboard.press('x')))
  holdTo('a key in a notebook of 50 cells', times, 16)
  await app.quit()
})
