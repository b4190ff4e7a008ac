// What comes from outside the window: a link in a browser, the `ketrel` command in a terminal, and a colleague's
// change to the shared folder. It reaches a running Ketrel and one that has to start first.
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import type { KetrelApi, KetrelEvents } from '../src/shared/bridge/ketrel-api'
import { launch, newDataFolder, startApplication } from './support/application'
import { applicationEnvironment } from './support/application-environment'
import { atEnd } from './support/at-end'
import { freePort } from '../scripts/free-port.mjs'
import { shellScreen } from './support/shell-screen'

declare const ketrel: KetrelApi
declare const ketrelEvents: KetrelEvents

const root = fileURLToPath(new URL('..', import.meta.url))
const launcher = join(root, 'resources/bin/ketrel')
const folder = mkdtempSync(join(tmpdir(), 'ketrel-launch-'))
atEnd(() => rmSync(folder, { recursive: true }))

const link = (url: string) => `ketrel://connect?name=From+a+link&url=${encodeURIComponent(url)}`

test('a link, the terminal and a colleague reach the window, and nothing connects unasked', async () => {
  const dataFolder = newDataFolder()
  const started = link('postgres://ann:geheim@127.0.0.1:1/first')
  const registering = { KETREL_REGISTER_PROTOCOL: '1' }
  const app = await startApplication(dataFolder, registering, 'workbench', [started])
  atEnd(() => app.quit())
  const { page } = app
  const database = page.getByRole('textbox', { name: 'Database' })
  await expect.poll(() => database.inputValue()).toBe('first')
  expect(app.output()).not.toContain('geheim')
  // Every user of the machine may read how its programs were started.
  expect(execFileSync('ps', ['-Aww', '-o', 'args='], { encoding: 'utf8' })).not.toContain('geheim')

  // The system hands a link to a second Ketrel, which hands it on.
  const clicked = link('postgres://127.0.0.1:1/second')
  const opened = await launch(dataFolder, {}, [clicked], ['xdg-open'])
  expect([await opened.ended, opened.output()]).toEqual([0, ''])
  await expect.poll(() => database.inputValue()).toBe('second')
  expect(await page.evaluate(() => ketrel.vault.list())).toEqual([])

  // A link does not replace a form that is being filled in, and a folder does not open behind it.
  await database.fill('mine')
  expect(await (await launch(dataFolder, {}, [clicked])).ended).toBe(0)
  await page.getByRole('dialog', { name: 'Leave the form you are filling in?' }).waitFor()
  await page.keyboard.press('Escape')
  expect(await database.inputValue()).toBe('mine')
  await page.getByRole('button', { name: 'Start over' }).click()

  // An installation may name its own program, which the `ketrel` command then starts.
  const program = join(folder, 'program')
  const main = join(root, process.env.KETREL_DIST ?? 'dist', 'main.js')
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${main}' "$@"\n`, { mode: 0o755 })
  const inTerminal = async (...words: string[]) => {
    const own = { KETREL_APP: program }
    const command = await launch(dataFolder, own, words, ['sh', launcher])
    expect(await command.ended).toBe(0)
    expect(command.output()).toBe('')
  }
  const queries = join(folder, 'team/.ketrel/queries')
  mkdirSync(queries, { recursive: true })
  await inTerminal('open', join(folder, 'team'))
  const current = () => page.evaluate(async () => (await ketrel.workspace.current())?.name)
  await expect.poll(current).toBe('team')
  await page.getByText('Workspace · team').waitFor()

  const change = page.evaluate(
    () => new Promise((resolve) => ketrelEvents.on('ketrel:workspace:changed', resolve)),
  )
  writeFileSync(join(queries, 'report.sql'), 'SELECT 1')
  expect(await change).toMatchObject({ queries: [{ name: 'report' }] })

  writeFileSync(join(folder, 'users.csv'), 'id\n1')
  const into = ['--into', 'postgres://127.0.0.1:1/third', '--table', 'users']
  await inTerminal('import', join(folder, 'users.csv'), ...into)
  await expect.poll(() => database.inputValue()).toBe('third')
  await page.keyboard.press('Escape')

  // As a file manager opens a file whose type it knows by the content alone.
  const shop = new Database(join(folder, 'my shop'))
  shop.exec('CREATE TABLE orders (id)')
  shop.close()
  await inTerminal(pathToFileURL(join(folder, 'my shop')).href)
  await expect.poll(() => page.locator('#conn-file').inputValue()).toBe(join(folder, 'my shop'))
  await page.keyboard.press('Escape')

  // A link may come from anybody, so a folder is opened only after a question.
  const other = join(folder, 'other')
  mkdirSync(other)
  const second = await launch(dataFolder, {}, [`ketrel://open?workspace=${other}`])
  expect(await second.ended).toBe(0)
  const screen = await shellScreen(page)
  await screen.shows('button Open workspace')
  expect(await current()).toBe('team')
  await screen.click('button Open workspace')
  await expect.poll(current).toBe('other')

  const port = await freePort()
  await page.evaluate((mcpPort) => ketrel.settings.set({ mcpEnabled: true, mcpPort }), port)
  const client = new Client({ name: 'Desktop', version: '1' })
  atEnd(() => client.close())
  const env = { ...applicationEnvironment(dataFolder), KETREL_APP: program }
  const command = { command: 'sh', args: [launcher, 'mcp'], env: env as Record<string, string> }
  await client.connect(new StdioClientTransport(command))
  expect((await client.listTools()).tools).not.toHaveLength(0)
})
