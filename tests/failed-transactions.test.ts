// After a failed statement the top bar offers what the server still has: a transaction that goes on, one that
// can only be rolled back, or none.

import { expect, test } from 'vitest'
import { openEngine, type EngineInWindow } from './support/open-engine'

/**
 * The labels are sorted before they are compared, so these must stand in alphabetical order.
 */
const OPEN = ['Commit transaction', 'Roll back transaction']
const ABORTED = ['Roll back transaction']

// Both steps of an engine share one session, so the second starts inside the transaction that the
// first left open. PostgreSQL checks the deferred constraint at the commit, which then fails and
// ends the transaction; in SQLite, 'or rollback' ends it with the failing insert.
test.each<[EngineInWindow, [script: string, offered: string[]][]]>([
  [
    'PostgreSQL',
    [
      ['create table t (n int unique deferrable initially deferred); begin; select nope', ABORTED],
      ['rollback; begin; insert into t values (1), (1); commit', []],
    ],
  ],
  [
    'MariaDB',
    [
      ['create table t (n int); begin; select nope', OPEN],
      ['insert into t values (1); create table t (n int)', []], // commits before it fails
    ],
  ],
  [
    'SQLite',
    [
      ['create table t (n int unique); begin; select nope', OPEN],
      ['insert into t values (1); insert or rollback into t values (1)', []],
    ],
  ],
])('%s', async (engine, steps) => {
  const app = await openEngine(engine)
  const { page } = app
  try {
    for (const [script, offered] of steps) {
      await page.locator('.monaco-editor .view-lines').click()
      await page.keyboard.press('Control+a')
      await page.keyboard.insertText(script)
      await page.keyboard.press('Control+Shift+Enter')
      // In each script the last statement is the one that fails. Three parts give 'statement 3 of
      // 3)'; a semicolon at the end would make the count one too high. Steps that follow each
      // other need different counts, or the message of the first could end the wait of the second.
      const count = script.split(';').length
      await page.getByText(`statement ${count} of ${count})`).first().waitFor()
      const buttons = page.getByRole('banner').getByLabel(/^(Commit|Roll back) transaction/)
      const labels = await buttons.evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel))
      expect(labels.sort()).toEqual(offered)
    }
  } finally {
    await app.quit()
  }
})
