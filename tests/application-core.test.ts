// From the page to the database and back, and what the application does when a part of it dies.

import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi, KetrelEvents } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { countSleepers, createPostgresDatabase } from './support/servers'
import { shellScreen } from './support/shell-screen'
import { postgresConfig } from './support/worker'

declare const ketrel: KetrelApi
declare const ketrelEvents: KetrelEvents

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  app = await startApplication()
  const config = postgresConfig('postgres18', database)
  await app.page.evaluate((config) => ketrel.conn.connect(config), config)
})
afterAll(() => app.quit())

test('a statement comes back with its rows, and can be stopped', async () => {
  const { page } = app
  const { rows } = await page.evaluate(() => ketrel.query.run('SELECT 1, $1::text', ['two']))
  expect(rows).toEqual([[1, 'two']])
  const slow = page.evaluate(() =>
    ketrel.query.run('SELECT pg_sleep(60)').catch(({ message, code }) => ({ message, code })),
  )
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
  expect(await page.evaluate(() => ketrel.query.cancel())).toBe('sent')
  const message = 'canceling statement due to user request'
  await expect(slow).resolves.toEqual({ message, code: '57014' }) // by which the page tells errors apart
})

test('a killed worker is replaced, and the page hears of it', async () => {
  const { page } = app
  const listening = await page.evaluateHandle(() => ({
    heard: new Promise((resolve) => ketrelEvents.on('ketrel:worker:reset', () => resolve('reset'))),
  }))
  killWorkerOf(app)
  await expect(listening.evaluate(({ heard }) => heard)).resolves.toBe('reset')
  await workerAnswers(app)
})

test('a terminal that nobody reads any more ends nothing', async () => {
  const unheard = await startApplication()
  unheard.process.stdout?.destroy()
  unheard.process.stderr?.destroy()
  killWorkerOf(unheard) // the new worker writes to the terminal, which is gone
  await workerAnswers(unheard)
  await unheard.quit()
})

test('a page that dies is loaded again, until it has died too often', async () => {
  for (let death = 1; death <= 4; death++) {
    const devTools = await app.page.context().newCDPSession(app.page)
    await Promise.race([devTools.send('Page.crash'), app.page.waitForEvent('crash')])
    await expect.poll(() => app.output().split('process ended unexpectedly').length).toBe(death + 1)
    if (death < 4) await app.attachAgain()
  }
  await expect.poll(app.output).toContain('the window keeps crashing; not reloading it again')
  await app.attachAgain('question')
  const screen = await shellScreen(app.page)
  await screen.shows('alertdialog Ketrel keeps closing its window')
  await app.pressKeys('Return')
  await expect.poll(screen.said).toMatchObject({ type: 'answer' })
  await app.pressKeys('alt+F4')
  expect(await app.ended).toBe(0)
})

test('the window opens again where it was closed', async () => {
  const first = await startApplication()
  const devTools = await first.page.context().newCDPSession(first.page)
  const { windowId } = await devTools.send('Browser.getWindowForTarget')
  const bounds = { left: 40, top: 30, width: 1100, height: 750 }
  await devTools.send('Browser.setWindowBounds', { windowId, bounds })
  const keptPlace = async () => (await ketrel.settings.get()).windowBounds
  const { left: x, top: y, width, height } = bounds
  await expect.poll(() => first.page.evaluate(keptPlace)).toEqual({ x, y, width, height })
  await first.quit()
  const second = await startApplication(first.dataFolder)
  const place = await second.page.evaluate(() => [screenX, screenY, outerWidth, outerHeight])
  await second.quit()
  expect(place).toEqual([40, 30, 1100, 750])
})

function killWorkerOf({ process: { pid } }: RunningApplication): void {
  const worker = execFileSync('pgrep', ['-P', `${pid}`, '-f', 'ketrel-db-worker'])
  process.kill(Number(worker), 'SIGKILL')
}

async function workerAnswers({ page }: RunningApplication): Promise<void> {
  const ping = () => page.evaluate(() => ketrel.ping.worker({ message: 'hi' }).catch(String))
  await expect.poll(ping).toMatchObject({ echo: 'hi', via: 'worker' })
}
