// The built script in a real browser, as the shell puts it there.

import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { bundle, entries } from '../../scripts/build.mjs'
import { startStandInApplication } from '../../tests/support/stand-in-application'
import { findBrowser } from '../desktop/browser/find-browser'
import {
  bridgeScriptFor,
  ShellChannel,
  takeDroppedFilesExpression,
} from '../shared/bridge/page-hooks'
import type {} from '../workbench/base/ipc' // the types of the globals

/**
 * The inline script calls `ketrel` while the page is still being parsed, which works only if the
 * bridge ran before it. The box covers x from 400 to 500, so a drop at 450 hits it and one at 200
 * does not.
 */
const html = `<!doctype html>
  <script>window.early = ketrel.ping.main({ message: 'hi' })</script>
  <a id="outside" href="https://example.org/docs">Docs</a>
  <a id="here" href="#part">Part</a>
  <div id="taken" style="position: absolute; left: 400px; width: 100px; height: 100px"></div>`

let browser: Browser
let page: Page
let application: Awaited<ReturnType<typeof startStandInApplication>>

beforeAll(async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ketrel-bridge-'))
  try {
    await bundle(
      entries.find(({ output }) => output === 'bridge.js')!,
      folder,
    )
    // Read into memory, so the folder can go before the first test starts.
    const script = await readFile(join(folder, 'bridge.js'), 'utf8')
    application = await startStandInApplication((frame, answer) => {
      // Echoes the first argument, so a ping gets its own message back.
      if (frame.kind === 'request') answer({ kind: 'answer', id: frame.id, value: frame.args[0] })
    }, html)
    browser = await chromium.launch({
      executablePath: (await findBrowser(process.env, process.platform)).program,
      args: ['--no-sandbox'],
    })
    page = await browser.newPage()
    // The bridge compares this with `location.origin` and does nothing when they differ, so the
    // page's address must be a bare origin.
    const { socketUrl, pageUrl: pageOrigin } = application
    const setup = { socketUrl, token: 'secret', pageOrigin, platform: 'linux' as const }
    // Has to precede `goto`: init scripts run only in documents loaded after they were added.
    await page.addInitScript({ content: bridgeScriptFor(setup, script) })
    await page.goto(application.pageUrl)
  } finally {
    await rm(folder, { recursive: true })
  }
})
// Emptied in place, so that each test finds only the frames of its own actions.
beforeEach(() => void application.frames.splice(0))
afterAll(async () => {
  // Either may be unset when the setup failed halfway.
  await browser?.close()
  application?.stop()
})

/**
 * Only the one-way messages; requests and the greeting with the token are left out.
 */
const told = () => application.frames.flatMap((frame) => (frame.kind === 'oneWay' ? [frame] : []))

test('the page calls the application from its first script on', async () => {
  expect(await page.evaluate('early')).toEqual({ message: 'hi' })
  expect(await page.evaluate(() => ketrel.platform)).toBe('linux')
  // In sloppy mode the assignment to a frozen object would be ignored silently, and nothing would
  // throw.
  const change = () => page.evaluate("'use strict'; ketrel.query.run = () => {}")
  await expect(change()).rejects.toThrow('read only')
})

test('events reach every listener in the order sent, and other channels none', async () => {
  await page.evaluate(() => {
    const heard: unknown[] = ((window as unknown as { heard: unknown[] }).heard = [])
    const hear = (...payload: unknown[]) => void heard.push(...payload)
    // Registered first, so that its error comes before the others have heard the event.
    ketrelEvents.on('ketrel:window:maximizedChanged', () => {
      throw new Error('a faulty listener')
    })
    ketrelEvents.on('ketrel:window:maximizedChanged', hear)
    // The same handler a second time. The first event is heard twice, as true and true; the menu
    // event adds its payload length, 0, and ends this one registration; the last event is then
    // heard once, as false. Ending it again must not touch the other registration.
    const end = ketrelEvents.on('ketrel:window:maximizedChanged', hear)
    ketrelEvents.on('ketrel:menu:newTab', (...payload) => {
      hear(payload.length)
      end()
      end()
    })
  })
  application.push('ketrel:window:maximizedChanged', true)
  application.push('ketrel:menu:newTab')
  application.push('ketrel:window:maximizedChanged', false)
  await vi.waitFor(async () => expect(await page.evaluate('heard')).toEqual([true, true, 0, false]))

  // A channel for requests, on which no events are sent.
  const listenIn = () => page.evaluate(() => ketrelEvents.on('ketrel:query:run' as never, () => {}))
  await expect(listenIn()).rejects.toThrow('unknown event channel: ketrel:query:run')
})

test('files that the user drops are kept for the shell, unless the page takes them', async () => {
  // Drags sent over the DevTools protocol count as the user's own, unlike events that a script
  // dispatches.
  const devTools = await page.context().newCDPSession(page)
  const drop = async (x: number) => {
    const data = { items: [], files: [import.meta.filename], dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devTools.send('Input.dispatchDragEvent', { type, x, y: 50, data })
    }
  }
  await page.evaluate(() => {
    const made = new DataTransfer()
    made.items.add(new File(['x'], 'made-up.csv'))
    // Not trusted, so the bridge ignores it and gives it no number.
    dispatchEvent(new DragEvent('drop', { dataTransfer: made }))
    document.querySelector('#taken')?.addEventListener('drop', (event) => event.preventDefault())
  })
  // The box prevents the default, so this drop is not kept either, and the next one gets the
  // number 1.
  await drop(450)
  await drop(200)
  await vi.waitFor(() => expect(told()).toHaveLength(1))
  expect(told()).toMatchObject([{ channel: ShellChannel.filesDropped, args: [1] }])

  const names = `${takeDroppedFilesExpression(1)}.map((file) => file.name)`
  expect(await page.evaluate(names)).toEqual(['bridge.test.ts'])
  // Taking the files also forgets them, so a second request finds none.
  expect(await page.evaluate(names)).toEqual([])
})

test('other pages open outside, and the window objects to closing', async () => {
  // Differs from the present address only after the #, so it stays in the window and adds no
  // message to the three expected below.
  await page.click('#here')
  await page.click('#outside')
  await page.click('#outside', { button: 'middle' })
  expect(await page.evaluate(() => window.open('https://example.org/new'))).toBeNull()
  await vi.waitFor(() => expect(told()).toHaveLength(3))
  expect(told().map(({ channel, args }) => [channel, ...args])).toEqual([
    [ShellChannel.openOutside, 'https://example.org/docs'],
    [ShellChannel.openOutside, 'https://example.org/docs'],
    [ShellChannel.openOutside, 'https://example.org/new'],
  ])
  expect(page.context().pages()).toHaveLength(1)

  // Listens before the reload starts. The clicks above matter too: Chromium shows this dialog only
  // on a page the user has interacted with.
  const objection = page.waitForEvent('dialog')
  // Not awaited yet, because the dialog must be answered first.
  const reload = page.evaluate(() => location.reload())
  const dialog = await objection
  expect(dialog.type()).toBe('beforeunload')
  await dialog.dismiss()
  await reload
})
