/*
 * Checks that an export whose statement is held up in the database is rejected once it is
 * cancelled. The hold is in place before the worker starts, so no export can finish first.
 */
import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createPostgresDatabase, holdStatements } from '../../tests/support/servers'
import { postgresConfig, startWorker } from '../../tests/support/worker'

test('an export that is cancelled while it is still being prepared ends too', async () => {
  const database = await createPostgresDatabase('postgres18')
  const held = await holdStatements('postgres18', database)
  const worker = await startWorker()
  const filePath = join(tmpdir(), `${database}.csv`)
  try {
    await worker.ask('connect', { config: postgresConfig('postgres18', database) })
    // Moves the cancel from at once to 8 ms later, to meet different stages of the preparation.
    for (const delayMs of [0, 1, 2, 3, 5, 8]) {
      const jobId = `export-${delayMs}`
      const sql = `SELECT ${held.wait}`
      const request = { sql, format: 'csv', filePath, jobId, isOfTable: true } as const
      const exported = worker.ask('exportQuery', request)
      await pause(delayMs)
      await worker.ask('exportCancel', { jobId })
      await expect(exported).rejects.toThrow('export cancelled')
    }
  } finally {
    // Runs after a failed expectation too, or the hold and the worker would outlast the test.
    await held.release()
    await worker.stop()
    rmSync(filePath, { force: true })
  }
})
