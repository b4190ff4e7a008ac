// What people install: the Debian package runs without this checkout, and one version replaces itself with the
// next. A packaged application takes no orders from a test, so real keys and clicks drive it.

import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { beforeAll, expect, test } from 'vitest'
import { launch, newDataFolder, onDisplay, pressKeys } from './support/application'
import { atEnd } from './support/at-end'
import { openTestStore } from './support/store'
import { startUpdateFeed } from './support/update-feed'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-packaged-'))
atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }))
const installed = join(folder, 'opt/ketrel')
const INSTALLATION_PATIENCE_MS = 900_000

beforeAll(() => {
  const clone = join(folder, 'clone')
  copySources(clone)
  // Vitest's own NODE_ENV would build a page for developers.
  const env = { ...process.env, NODE_ENV: undefined, KETREL_DIST: undefined }
  const output = execFileSync('npm', ['run', 'package'], { cwd: clone, env, encoding: 'utf8' })
  const file = output.trim().split('\n').at(-1) ?? ''
  execFileSync('dpkg-deb', ['--extract', file, folder])
  rmSync(clone, { recursive: true, force: true })
}, INSTALLATION_PATIENCE_MS)

/** What somebody has who just cloned the project: nothing is installed or built. */
function copySources(folder: string): void {
  const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard']
  const files = execFileSync('git', list, { encoding: 'utf8' }).split('\0').filter(Boolean)
  for (const file of files) if (existsSync(file)) cpSync(file, join(folder, file))
}

/** Creates a data folder with a saved connection that opens by itself. */
function prepareDataFolder(): string {
  const dataFolder = newDataFolder()
  const file = join(dataFolder, 'shop.db')
  new Database(file).exec('CREATE TABLE orders (id INTEGER PRIMARY KEY)').close()
  const { vault, settings, close } = openTestStore({ folder: dataFolder })
  vault.saveConnection({
    id: 'shop',
    name: 'Shop',
    engine: 'sqlite',
    database: file,
    ssl: false,
    readOnly: false,
    host: 'localhost',
    port: 1,
    user: '',
    password: '',
  })
  settings.setSetting('lastConnectionId', 'shop')
  settings.setSetting('autoConnectOnLaunch', true)
  close()
  const store = new Database(join(dataFolder, 'ketrel.db'))
  store.exec("INSERT INTO settings VALUES ('weakSecretStorageAccepted', 'true')") // or it asks first
  store.close()
  return dataFolder
}

/** The statements that succeeded, with the number of their rows. */
function answered(dataFolder: string): unknown[] {
  const store = new Database(join(dataFolder, 'ketrel.db'), { readonly: true })
  try {
    return store
      .prepare('SELECT sql, row_count AS rows FROM query_history WHERE error IS NULL')
      .all()
  } finally {
    store.close()
  }
}

/** Waits until the window is there and connected. */
async function opened(): Promise<void> {
  await expect
    .poll(() => onDisplay('getactivewindow', 'getwindowname').catch(() => ''))
    .toBe('Shop - Ketrel')
}

/** Types it and runs it, again if the editor was not there yet, or only for the end, which it then asks about. */
async function run(dataFolder: string, number: string): Promise<void> {
  await expect
    .poll(
      async () => {
        await pressKeys('Escape', 'ctrl+a', ...'select', 'space', ...number, 'ctrl+Return')
        return answered(dataFolder)
      },
      { interval: 1_000 },
    )
    .toContainEqual({ sql: `select ${number}`, rows: 1 })
}

test('the packaged application opens and answers a query', async () => {
  const dataFolder = prepareDataFolder()
  const app = await launch(dataFolder, {}, [], [join(installed, 'ketrel')])
  await opened()
  await run(dataFolder, '42')
  app.process.kill()
  await app.ended
})

test('the package brings the licence of everything in it', () => {
  const licences = readFileSync(join(folder, 'usr/share/doc/ketrel/copyright'), 'utf8')
  const forNode = readdirSync(join(installed, 'node_modules')).filter((name) => !/^[@.]/.test(name))
  const forPage = ['react', 'monaco-editor', 'lucide-react', '@fontsource-variable/inter']
  const missing = [...forNode, ...forPage, '@lobehub/icons-static-svg', 'Node.js'].filter(
    (name) => !licences.includes(`\n${name} `),
  )
  expect(missing).toEqual([])
  expect(licences).toContain('SIL OPEN FONT LICENSE')
})

/** One file that people download, start and keep. Here it starts a copy of the package. */
function portable(version: string, settings: string): string {
  const home = join(folder, version)
  execFileSync('cp', ['-al', installed, home]) // shares the files, so those that differ are written anew
  const write = (name: string, text: string) => {
    rmSync(join(home, name))
    writeFileSync(join(home, name), text)
  }
  write('package.json', JSON.stringify({ name: 'ketrel', version, type: 'module' }))
  write('resources/app-update.yml', settings)
  rmSync(join(home, 'resources/package-type'))
  return `#!/bin/sh\necho $$ > "$0.pid"\nAPPIMAGE="$0" APPDIR='${home}' exec '${home}/ketrel' "$@"\n`
}

async function endProcess(pid: number): Promise<void> {
  try {
    process.kill(pid)
    for (let waits = 0; waits < 100; waits++) {
      await pause(100)
      process.kill(pid, 0)
    }
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended.
  }
}

test('one version updates itself to the next, which comes back with the tabs', async () => {
  const feed = await startUpdateFeed()
  const settings = `url: ${feed.url}\npublicKey: ${feed.publicKey}\ndownloadPage: https://ketrel.example\n`
  const [current, next] = [portable('3.1.0', settings), portable('3.2.0', settings)]
  feed.publish('3.2.0', { 'Ketrel-3.2.0.AppImage': next })
  const program = join(folder, 'Ketrel.AppImage')
  writeFileSync(program, current, { mode: 0o755 })

  const dataFolder = prepareDataFolder()
  const log = () => readFileSync(join(dataFolder, 'logs/main.log'), 'utf8')
  atEnd(() => endProcess(Number(readFileSync(`${program}.pid`, 'utf8')))) // the one started last
  const app = await launch(dataFolder, {}, [], [program])
  await opened()
  await pressKeys('ctrl+t')
  await run(dataFolder, '43')
  const before = answered(dataFolder).length

  // The tile above the one for settings looks for the update, and then restarts into it.
  await expect
    .poll(
      async () => {
        await onDisplay('mousemove', '32', '811', 'click', '1')
        return readFileSync(program, 'utf8')
      },
      { interval: 1_000 },
    )
    .toBe(next)
  expect(await app.ended).toBe(0)
  await expect.poll(log).toContain('updated from 3.1.0 to 3.2.0')
  await opened()
  await expect
    .poll(
      async () => {
        await pressKeys('ctrl+Return') // whatever the tab holds
        return answered(dataFolder).slice(before)
      },
      { interval: 1_000 },
    )
    .toContainEqual({ sql: 'select 43', rows: 1 })
})
