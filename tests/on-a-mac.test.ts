// What is different on a Mac, tried on Linux: the processes take it for one, and so does the page.

import { spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findBrowser } from '../src/desktop/browser/find-browser'
import { newDataFolder, startApplication } from './support/application'

const asMac = encodeURIComponent('Object.defineProperty(process, "platform", { value: "darwin" })')

test('links reach the own browser of the user, and closing the window quits', async () => {
  const { program } = await findBrowser(process.env, process.platform)
  const folder = newDataFolder()
  const noted = join(folder, 'opened')
  const browser = join(folder, 'browser')
  // With a profile of ours it is the window; without one, the user's own.
  writeFileSync(
    browser,
    `#!/bin/sh
case "$*" in
  *--user-data-dir=*) exec '${program}' --user-agent='Mozilla/5.0 (Macintosh) Chrome/140' "$@" ;;
  *) printf '[%s]' "$*" > '${noted}' ;;
esac
`,
    { mode: 0o755 },
  )
  const env = { KETREL_BROWSER: browser, NODE_OPTIONS: `--import=data:text/javascript,${asMac}` }
  const app = await startApplication(undefined, env)
  const { page } = app

  /** As the system hands a link, or a click in the Dock, to a browser that runs. */
  const handOver = async (...address: string[]) => {
    rmSync(noted, { force: true })
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    const profile = `--user-data-dir=${join(app.dataFolder, 'window')}`
    spawn(program, [profile, ...asRoot, ...address], { stdio: 'ignore' })
  }
  const opened = () => (existsSync(noted) ? readFileSync(noted, 'utf8') : undefined)
  await handOver('https://example.com/a?b=1')
  await expect.poll(opened).toBe('[https://example.com/a?b=1]')
  await handOver()
  await expect.poll(opened).toBe('[]')

  const devTools = await page.context().newCDPSession(page)
  const { windowId } = await devTools.send('Browser.getWindowForTarget')
  const bounds = { windowState: 'minimized' } as const
  await devTools.send('Browser.setWindowBounds', { windowId, bounds })
  const state = async () =>
    (await devTools.send('Browser.getWindowBounds', { windowId })).bounds.windowState
  await expect.poll(state).toBe('minimized')
  await handOver()
  await expect.poll(state).toBe('normal')

  await page.keyboard.press('Meta+/')
  await page.getByRole('dialog', { name: 'Keyboard shortcuts' }).waitFor()
  await app.pressKeys('alt+F4')
  expect(await app.ended).toBe(0)
})
