// The window among the user's other windows: who may open it, close it, and take its place.
import { once } from 'node:events'
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import {
  launch,
  newDataFolder,
  pressKeys,
  startApplication,
  type RunningApplication,
} from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase } from './support/servers'
import { shellScreen } from './support/shell-screen'

declare const ketrel: KetrelApi

const running: RunningApplication[] = []

async function start(...setup: Parameters<typeof startApplication>): Promise<RunningApplication> {
  const app = await startApplication(...setup)
  running.push(app)
  return app
}

afterEach(async () => {
  await Promise.all(running.splice(0).map((app) => app.quit()))
})

async function windowState(page: Page): Promise<string | undefined> {
  const devTools = await page.context().newCDPSession(page)
  return (await devTools.send('Browser.getWindowForTarget')).bounds.windowState
}

/** A question of the shell takes the keys, and gives them back when it is answered. */
async function questionTakesKeys(page: Page, taken: boolean): Promise<void> {
  await page.waitForFunction(
    (taken) => (document.activeElement?.localName === 'ketrel-shell') === taken,
    taken,
  )
}

/** Lets a script of the page go elsewhere; 'blob' is a document that it made itself. */
function leave(page: Page, address: string): Promise<void> {
  return page.evaluate((address) => {
    const own = URL.createObjectURL(new Blob(['<p>Your password?</p>'], { type: 'text/html' }))
    setTimeout(() => location.assign(address === 'blob' ? own : address))
  }, address)
}

async function beginTransaction(page: Page): Promise<void> {
  await connectInWindow(page, await createPostgresDatabase('postgres18'))
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.insertText('BEGIN')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: 'Roll back' }).waitFor()
}

test('one application a data folder, whatever became of the last one', async () => {
  const first = await start()
  const { page, dataFolder } = first
  await page.evaluate(() => ketrel.window.minimize())
  await expect.poll(() => windowState(page)).toBe('minimized')

  const second = await launch(dataFolder)
  expect(await second.ended).toBe(0)
  expect(second.output()).toContain('Ketrel is already running with this profile')
  await expect.poll(() => windowState(page)).toBe('normal')

  const beside = await start()
  expect(beside.process.exitCode).toBeNull()

  first.process.kill('SIGKILL')
  await first.ended
  const next = await start(dataFolder)
  expect(await next.page.title()).toBe('Ketrel')

  const nowhere = await launch(import.meta.filename)
  expect(await nowhere.ended).toBe(1)
  expect(nowhere.output()).toMatch(/^Ketrel cannot keep its data in .+\.ts: /)
})

test.each([
  [{ KETREL_BROWSER: '', PATH: '/nowhere' }, 'Install Chromium'],
  [{ DISPLAY: '', WAYLAND_DISPLAY: '' }, 'Missing X server'],
])('a machine that can show no window says what is missing: %o', async (env, words) => {
  const dataFolder = newDataFolder()
  const app = await launch(dataFolder, env)
  expect(await app.ended).toBe(1)
  expect(app.output()).toContain(words)
  expect(readFileSync(join(dataFolder, 'logs', 'main.log'), 'utf8')).toContain(words)
})

test('a browser that does not start has the last word, and the next start speaks of no crash', async () => {
  const dataFolder = newDataFolder()
  const browser = join(newDataFolder(), 'browser')
  // As a browser ends where ordinary users may create no namespaces.
  writeFileSync(
    browser,
    '#!/bin/sh\necho "FATAL: No usable sandbox! See the docs." >&2\nexit 133\n',
  )
  chmodSync(browser, 0o755)
  // Who starts Ketrel from a menu sees no terminal.
  const tools = newDataFolder()
  const dialog = join(tools, 'zenity')
  writeFileSync(dialog, `#!/bin/sh\nprintf '%s\\n' "$@" > '${tools}/shown'\n`, { mode: 0o755 })
  const env = { KETREL_BROWSER: browser, PATH: `${tools}:${process.env.PATH}` }
  const app = await launch(dataFolder, env)
  expect(await app.ended).toBe(1)
  const shown = () => readFileSync(join(tools, 'shown'), 'utf8')
  await vi.waitFor(() => expect(shown()).toContain('No usable sandbox! See the docs.'))
  expect(app.output()).toContain('allow them to create user namespaces')
  expect(app.output()).toContain('No usable sandbox! See the docs.')
  expect(existsSync(join(dataFolder, 'session-marker.json'))).toBe(false)
})

test('a window that is closed as soon as it shows ends the application quietly', async () => {
  const app = await launch(newDataFolder(), { KETREL_DEVTOOLS_PORT: '0' })
  await vi.waitUntil(() => app.output().includes('spawning worker'))
  app.process.kill('SIGSTOP') // so that the user is the quicker one
  await vi.waitFor(() => pressKeys('alt+F4')).finally(() => app.process.kill('SIGCONT'))
  const status = await app.ended
  expect(app.output()).not.toContain('[error]')
  expect(status).toBe(0)
})

test('a page that is stopped on its way is loaded again', async () => {
  const { page } = await start()
  const devTools = await page.context().newCDPSession(page)
  // Ketrel answers for the page as well, and of all who listen the last to come is asked first.
  let isHeld = false
  devTools.on('Fetch.requestPaused', ({ requestId }) => {
    if (isHeld) void devTools.send('Fetch.continueRequest', { requestId })
    isHeld = true // the first gets no answer
  })
  for (const urlPattern of ['*/index.html', '*/first-paint.js']) {
    await page.waitForLoadState()
    isHeld = false
    await devTools.send('Fetch.enable', { patterns: [{ urlPattern }] })
    await leave(page, 'about:blank')
    await vi.waitUntil(() => isHeld)
    // As Escape does. The browser takes it only once it has left the former page.
    await vi.waitFor(() => devTools.send('Page.stopLoading'))
    await page.getByRole('heading', { name: 'New connection' }).waitFor()
  }
})

test('the page still gets its files while the machine changes its network', async () => {
  const { page } = await start()
  // The browser then fails even what it reads from this machine.
  await page.context().setOffline(true)
  const read = await page.evaluate(async () => {
    const address = [...document.scripts].map(({ src }) => src).find((src) => src.endsWith('.js'))!
    const response = await fetch(address, { cache: 'no-store' })
    return [response.status, response.headers.get('Content-Type')]
  })
  expect(read).toEqual([200, 'text/javascript; charset=utf-8'])
})

test('the start waits for no proxy of the machine', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  onTestFinished(() => void silent.close())
  let asked = 0
  silent.on('connection', () => asked++)
  await once(silent, 'listening')
  const { port } = silent.address() as AddressInfo
  const { page } = await start(undefined, { auto_proxy: `http://127.0.0.1:${port}/proxy.pac` })
  await page.getByText('No saved connections yet').waitFor()
  expect(asked).toBe(0)
})

test('without a keyring the shell asks before there is a workbench', async () => {
  const noKeyring = { KETREL_KEYCHAIN: 'ask', DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' }
  const app = await start(undefined, noKeyring, 'question')
  const screen = await shellScreen(app.page)
  await screen.shows('alertdialog No system keyring found')
  expect(await screen.focused()).toBe("button Don't store secrets")
  await app.pressKeys('Tab', 'Return')
  await app.page.getByText('No saved connections yet').waitFor()
})

test('a start right after the window was closed opens another, which has what the page stored', async () => {
  const first = await start()
  await first.page.evaluate(() => localStorage.setItem('note', 'kept'))
  await first.pressKeys('alt+F4')
  // From now on the first one hears of no second launch, and may need seconds to end.
  await vi.waitUntil(() => !existsSync(join(first.dataFolder, 'instance.json')))
  const second = await start(first.dataFolder)
  expect(await second.page.evaluate(() => localStorage.getItem('note'))).toBe('kept')
})

test('closing with unsaved work asks once, and only "Discard and close" closes', async () => {
  const app = await start()
  const { page } = app
  await beginTransaction(page)
  await app.pressKeys('alt+F4')
  await questionTakesKeys(page, true)
  await Promise.all([page.waitForEvent('dialog'), app.pressKeys('alt+F4')])
  await questionTakesKeys(page, true) // the page goes on when the shell has dealt with the second close
  await app.pressKeys('Escape')
  await questionTakesKeys(page, false)
  expect(app.process.exitCode).toBeNull()

  await app.pressKeys('alt+F4')
  await questionTakesKeys(page, true)
  await app.pressKeys('Tab', 'Return')
  expect(await app.ended).toBe(0)
})

test('a page that is reloaded while it still arrives does not close the window, which still asks', async () => {
  const app = await start()
  const { page } = app
  const reload = () =>
    page.reload({ waitUntil: 'commit' }).catch((error: Error) => {
      // The browser says so in the moment in which one page takes the place of the other.
      if (!error.message.includes('Not attached to an active page')) throw error
    })
  for (let round = 0; round < 10; round++) {
    await reload()
    await page.waitForTimeout(round * 10)
    await reload()
  }
  await beginTransaction(page)
  await app.pressKeys('alt+F4')
  await questionTakesKeys(page, true)
})

test('no key of the browser closes, reloads, saves or prints the page', async () => {
  const app = await start()
  const { page } = app
  // A page that was loaded anew, or lies behind a dialog of the browser, would not hear the last key.
  await page.evaluate(() => {
    addEventListener('keyup', ({ key }) => Object.assign(window, { lastKey: key }), true)
  })
  await app.pressKeys('ctrl+w', 'ctrl+r', 'F5', 'ctrl+s', 'ctrl+p', 'ctrl+n', 'ctrl+t', 'alt+Left')
  await page.waitForTimeout(1_000) // gives the browser time to do what it must not
  await app.pressKeys('End')
  await expect.poll(() => page.evaluate(() => 'lastKey' in window && window.lastKey)).toBe('End')
})

test('a browser that is killed comes back with the page', async () => {
  const app = await start()
  const devTools = await app.page.context().browser()?.newBrowserCDPSession()
  const { processInfo } = (await devTools?.send('SystemInfo.getProcessInfo')) ?? {}
  const browser = processInfo?.find(({ type }) => type === 'browser')
  process.kill(Number(browser?.id), 'SIGKILL')
  await expect.poll(app.output).toContain('the window process ended unexpectedly: killed')
  await app.attachAgain()
  expect(await app.page.evaluate(() => ketrel.app.meta())).toMatchObject({ platform: 'linux' })
})

test('nothing but the workbench loads in the window', async () => {
  const { page, dataFolder } = await start()
  await page.waitForLoadState()
  await leave(page, `file://${dataFolder}/`) // asks nobody, so one that does must come after it
  for (const address of ['https://example.com/', 'https://ketrel.invalid/first-paint.js']) {
    const answered = page.waitForResponse(address)
    await Promise.all([answered, leave(page, address)])
    expect((await answered).status()).toBe(204)
  }
  expect(page.url()).toBe('https://ketrel.invalid/index.html')
  // These load without a request that could be refused.
  for (const address of ['about:blank', 'blob']) {
    await Promise.all([
      page.waitForEvent('load', () => page.url().startsWith('https:')),
      leave(page, address),
    ])
    await page.getByRole('heading', { name: 'New connection' }).waitFor()
  }
  const outside = await page.evaluate(async () => {
    const status = async (address: string) => (await fetch(address).catch(() => undefined))?.status
    const frame = document.createElement('iframe')
    frame.src = '/index.html'
    document.body.append(frame)
    await new Promise((resolve) => setTimeout(resolve, 300))
    return {
      aboveThePage: await status('/..%2f..%2fpackage.json'),
      otherServer: await status('https://example.com/'),
      frame: frame.contentDocument?.title,
      camera: (await navigator.permissions.query({ name: 'camera' })).state,
      clipboard: await navigator.clipboard.writeText('copied').then(() => 'written'),
    }
  })
  expect(outside).toEqual({
    aboveThePage: 404,
    otherServer: undefined,
    frame: undefined,
    camera: 'denied',
    clipboard: 'written',
  })
})
