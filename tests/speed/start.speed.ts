// From `npm start` on a built checkout to the window, to a worker that takes statements, and to the workbench.
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { expect, test } from 'vitest'
import { newDataFolder } from '../support/application'
import { applicationEnvironment } from '../support/application-environment'
import { atEnd } from '../support/at-end'
import { startDisplay } from '../support/display'
import { holdTo } from '../support/measure'

const LIST = ['-root', '_NET_CLIENT_LIST']
const RUNS = 5
const LEFT_ALONE_MS = 2_000 // who attaches to a page slows it down

test('start', async () => {
  const { name: DISPLAY } = await startDisplay()
  // The window manager's list can be watched only once it is there.
  const list = () => execFileSync('xprop', ['-display', DISPLAY, ...LIST]).toString()
  await expect.poll(list).toContain('window id')
  const used = newDataFolder()
  const first = await timeStart(DISPLAY, used)
  const later: (typeof first)[] = []
  while (later.length < RUNS) later.push(await timeStart(DISPLAY, used))
  const all = (figure: keyof typeof first) => later.map((run) => run[figure])
  holdTo('npm start to the window', all('window'), 2_000)
  holdTo('npm start to the painted workbench', all('workbench'), 2_000)
  holdTo('boot to a ready worker', all('worker'), 1_000)
  holdTo('the very first start, to the window', [first.window], 2_000)
})

async function timeStart(DISPLAY: string, dataFolder: string) {
  const env = { ...applicationEnvironment(dataFolder), DISPLAY, KETREL_DEVTOOLS_PORT: '0' }
  const windows = spawn('xprop', ['-spy', ...LIST], { env })
  atEnd(() => windows.kill())
  const begun = Date.now()
  const npm = spawn('npm', ['start'], { env, stdio: ['ignore', 'pipe', 'ignore'], detached: true })
  const ended = once(npm, 'close')
  try {
    const [window, boot, worker] = await Promise.all([
      timeOf(windows.stdout, /# 0x/),
      timeOf(npm.stdout, /> node scripts/), // npm's last words before it hands over
      timeOf(npm.stdout, /db worker ready/),
    ])
    await pause(LEFT_ALONE_MS)
    const workbench = await firstWords(dataFolder)
    return { window: window - begun, worker: worker - boot, workbench: workbench - begun }
  } finally {
    process.kill(-Number(npm.pid)) // npm, and what it started
    windows.kill()
    await ended
  }
}

function timeOf(output: Readable, words: RegExp): Promise<number> {
  return new Promise((resolve, reject) => {
    setTimeout(() => reject(new Error(`${words} never came.`)), 15_000).unref()
    output.on('data', (text: Buffer) => words.test(text.toString()) && resolve(Date.now()))
  })
}

/** When the largest text of the first screen was painted; the menu bar alone comes earlier. */
async function firstWords(dataFolder: string): Promise<number> {
  const [port] = readFileSync(join(dataFolder, 'window', 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  try {
    const page = browser.contexts()[0]!.pages()[0]!
    await page.getByText('No saved connections yet').waitFor()
    return await page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          new PerformanceObserver((paints) => {
            resolve(performance.timeOrigin + paints.getEntries().at(-1)!.startTime)
          }).observe({ type: 'largest-contentful-paint', buffered: true })
        }),
    )
  } finally {
    await browser.close()
  }
}
