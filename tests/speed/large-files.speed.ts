// Data files of 5 GB, opened in the window and counted, beside DuckDB's own library doing the same.
// KETREL_LARGE_FILES names a folder in which they are kept for the next run.
import { DuckDBInstance } from '@duckdb/node-api'
import { existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { singleQuoted } from '../../src/shared/engines/text-literals'
import { newDataFolder, startApplication } from '../support/application'
import { holdTo, median } from '../support/measure'
import { shellScreen } from '../support/shell-screen'

/**
 * For the type checker only: the object exists in the page, so it can be used only inside
 * functions passed to `page.evaluate`.
 */
declare const ketrel: KetrelApi

const FILE_BYTES = 5 * 2 ** 30
const folder = process.env.KETREL_LARGE_FILES ?? newDataFolder()

test.each([
  ['parquet', 9],
  ['csv', 5],
])('a %s file of 5 GB', async (format, runs) => {
  const library = await (await DuckDBInstance.create()).connect()
  const path = join(folder, `big.${format}`)
  if (!existsSync(path)) await makeFile(path, (sql) => library.run(sql))
  // The goal of 5 * 2^30 is about 5.37e9 bytes, so the estimate in `makeFile` may fall some 7%
  // short before this fails.
  expect(statSync(path).size).toBeGreaterThan(5e9)

  const app = await startApplication()
  const { page } = app
  await page.getByRole('button', { name: 'Open data file…' }).click()
  // The dialog has to be there before the path is typed, or the keys would go elsewhere.
  await (await shellScreen(page)).shows('listbox Files')
  await page.keyboard.type(path)
  const chosenAt = performance.now()
  await page.keyboard.press('Enter')
  await page.waitForFunction(() =>
    [...document.querySelectorAll('[role=treeitem]')].some((item) =>
      item.textContent.includes('big'),
    ),
  )
  const opening = performance.now() - chosenAt
  holdTo(`${format}: from the choice to the table in the tree`, [opening], 1_000)
  await page.getByRole('textbox', { name: 'SQL editor' }).waitFor()

  const ours: number[] = []
  const theirs: number[] = []
  // The library and the application take turns, so that a slow spell of the machine affects both
  // and the comparison stays fair.
  for (let run = 0; run < runs; run++) {
    const startedAt = performance.now()
    const counted = await library.runAndReadAll(`SELECT count(*) FROM ${singleQuoted(path)}`)
    theirs.push(performance.now() - startedAt)
    const { rows, took } = await page.evaluate(async () => {
      const startedAt = performance.now()
      const { rows } = await ketrel.query.run('SELECT count(*) FROM big')
      return { rows, took: performance.now() - startedAt }
    })
    // The library returns the count as a bigint, hence the conversion. A fast but wrong answer
    // fails here.
    expect(rows).toEqual([[Number(counted.getRows()[0]?.[0])]])
    ours.push(took)
  }
  // A fifth for the noise, and three frames for the way to the page.
  const goal = Math.round(median(theirs) * 1.2 + 50)
  holdTo(`${format}: count(*), for the library ${median(theirs).toFixed(0)} ms`, ours, goal)
  await app.quit()
})

async function makeFile(path: string, run: (sql: string) => Promise<unknown>): Promise<void> {
  // `big.csv` becomes `big-partial.csv`. The extension has to stay last, because DuckDB chooses
  // the output format by it.
  const partial = path.replace(/\.\w+$/, '-partial$&')
  const write = (rows: number) =>
    run(`COPY (SELECT i AS id, hash(i) AS a, hash(i, 1) AS b, 'customer ' || hash(i, 2) AS name,
        (hash(i, 3) % 1000000) / 100 AS total, DATE '2020-01-01' + (i % 2000)::int AS day
      FROM range(${rows}) t (i)) TO ${singleQuoted(partial)}`)
  const TRIAL_ROWS = 500_000
  try {
    await write(TRIAL_ROWS)
    // The size of the trial gives the number of rows needed: if 500,000 rows take 50,000,000
    // bytes, about 53.7 million are written. The size is read before the second write replaces the
    // file.
    await write(Math.ceil((FILE_BYTES / statSync(partial).size) * TRIAL_ROWS))
    // The final name appears only once the file is complete, so a run that was broken off cannot
    // leave half a file for the next to reuse. After the rename there is nothing left to remove,
    // which `force` allows.
    renameSync(partial, path)
  } finally {
    rmSync(partial, { force: true })
  }
}
