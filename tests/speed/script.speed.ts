// A script of many small statements in the window, beside the same statements with nothing drawn.

import { test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { holdTo, median, sample, timeUntilShown } from '../support/measure'
import { openEngine } from '../support/open-engine'
import { paste } from '../support/paste'

declare const ketrel: KetrelApi

// Two figures come from each run: the statements awaited one by one in the page, and the same
// script run from the editor until its last cell shows.
test('500 small statements', async () => {
  const app = await openEngine('PostgreSQL')
  const { page } = app
  try {
    const bare: number[] = []
    const drawn = await sample(3, async (run) => {
      // Run and position make each text unique, so r1-499 can't be a cell left over from another
      // run.
      const script = Array.from({ length: 500 }, (_, n) => `select 'r' || '${run}-${n}';`)
      bare.push(await page.evaluate(timeUndrawn, script))
      await page.locator('.monaco-editor .view-lines').click()
      await page.keyboard.press('Control+a')
      await paste(page, script.join('\n'))
      return timeUntilShown(page, () => page.keyboard.press('Control+Shift+Enter'), {
        selector: '[role="gridcell"]',
        text: `r${run}-499`,
      })
    })
    // The goal moves with the machine: a bare median of 400 ms allows 800 ms.
    holdTo('500 statements, beside twice their own time', drawn, Math.round(2 * median(bare)))
  } finally {
    await app.quit()
  }
})

async function timeUndrawn(statements: string[]): Promise<number> {
  const start = performance.now()
  for (const sql of statements) await ketrel.query.run(sql)
  return performance.now() - start
}
