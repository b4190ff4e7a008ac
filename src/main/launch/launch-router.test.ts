/*
 * Feeds launch arguments to a LaunchRouter and compares the actions that come out. Until the first
 * takePending they wait in the router and are read there; after it they arrive through push, so
 * the order of calls within a test matters. The functions given to the router record what was
 * asked, opened and pushed in variables that beforeEach sets anew, while the files are real ones
 * in a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { beforeEach, expect, test } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import type { LaunchAction } from '../../shared/workspace/launch-action'
import { assertSqlitePathAllowed } from '../connections/sqlite-files'
import { assertPicked } from '../imports/import-files'
import { LaunchRouter } from './launch-router'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-launch-'))
atEnd(() => rmSync(folder, { recursive: true }))
mkdirSync(join(folder, 'team'))
writeFileSync(join(folder, 'new.db'), '')
writeFileSync(join(folder, 'notes.txt'), 'notes')
writeFileSync(join(folder, 'users.csv'), 'id\n1')
writeFileSync(join(folder, 'a report.sql'), 'select 1')
// Has no extension, so only these first bytes tell that it is a database.
writeFileSync(join(folder, 'places'), 'SQLite format 3\0')

/**
 * The index of the button that the dialog reports: 0 is Cancel, 1 agrees.
 */
let answer = 0
let asked: string[] = []
let opened: string[] = []
let pushed: LaunchAction[] = []
let router: LaunchRouter
beforeEach(() => {
  answer = 0
  asked = []
  opened = []
  pushed = []
  router = new LaunchRouter({
    shell: {
      lendFile: (path) => ({ id: 7, name: basename(path) }),
      dialogs: {
        async ask({ text = '' }) {
          asked.push(text)
          return answer
        },
      },
    },
    push: (_channel, ...payload) => void pushed.push(payload[0] as LaunchAction),
    openWorkspace: async (path) => {
      // Lets a test have a workspace that fails to open, just by the end of its path.
      if (path.endsWith('gone')) throw new Error('It is gone')
      opened.push(path)
    },
  })
})

test('actions wait for the page, in the order of links first, and then come at once', async () => {
  const links = ['ketrel://connect?url=mysql://db2', 'ketrel://sync']
  const open = '--ketrel-open=clickhouse://db3'
  // The import lacks its target and table, so it makes no request at all. The target stands
  // between the links but is answered after both.
  await router.handleArguments([links[0]!, open, links[1]!, '--ketrel-import=x'], folder)
  expect(router.takePending()).toMatchObject([
    { kind: 'connect', prefill: { host: 'db2' } },
    { kind: 'error', message: 'Unknown link action "sync"' },
    { kind: 'connect', prefill: { engine: 'clickhouse', host: 'db3', port: 8123 } },
  ])
  await router.handleArguments([links[1]!], folder)
  expect(pushed).toHaveLength(1)
  router.pageGone()
  // With the page gone, the action waits again, so the count of pushed ones stays at 1.
  await router.handleArguments([links[1]!], folder)
  expect(pushed).toHaveLength(1)
  expect(router.takePending()).toHaveLength(1)
})

test('a link opens a folder only when the user agrees, who may also name it themselves', async () => {
  const link = `ketrel://open?workspace=${join(folder, 'team')}`
  await router.handleArguments([link], folder)
  // Declining leaves no trace, not even an error. This takePending also makes the later actions
  // arrive in `pushed`.
  expect([opened, router.takePending()]).toEqual([[], []])
  answer = 1
  await router.handleArguments([link, 'ketrel://open?workspace=/gone'], folder)
  answer = 0
  // The answer is Cancel again, so the folder opens only because the command line asks no
  // question.
  await router.handleArguments(['--ketrel-open=team'], folder)
  expect(opened).toEqual([join(folder, 'team'), join(folder, 'team')])
  const message = 'Could not open the workspace folder: It is gone'
  expect(pushed).toEqual([{ kind: 'workspace' }, { kind: 'error', message }, { kind: 'workspace' }])
})

test('a link puts no words of its own into the question', async () => {
  const words = encodeURIComponent('\n\nKetrel has checked this folder.\u202E\n')
  // With `/..` at the end, resolving the path drops the words altogether. Without it they stay,
  // but both line ends before them, the U+202E and the last line end each become U+FFFD.
  for (const end of ['/..', '']) {
    await router.handleArguments([`ketrel://open?workspace=/evil/${words}${end}`], folder)
  }
  // Splitting works because the line ends of the link are replaced: the first blank line is the
  // router's own.
  const [first, second] = asked.map((text) => text.split('\n\nOnly open folders you trust')[0])
  expect(first).toBe('/evil')
  expect(second).toBe('/evil/��Ketrel has checked this folder.��')
})

const into = '--ketrel-into=postgres://db1/shop'

test('files named on the command line may be opened and imported', async () => {
  const path = join(folder, 'users.csv')
  const importing = ['--ketrel-import=users.csv', into, '--ketrel-table=public.users']
  await router.handleArguments(['--ketrel-open=./new.db', ...importing], folder)
  expect(router.takePending()).toMatchObject([
    { kind: 'files', data: { files: [join(folder, 'new.db')] } },
    {
      kind: 'import',
      file: { path, name: 'users.csv', size: 4, format: 'csv' },
      into: { host: 'db1', database: 'shop' },
      schema: 'public',
      table: 'users',
    },
  ])
  // These two pass by not throwing: handling the arguments must have allowed both paths.
  await assertPicked(path)
  await assertSqlitePathAllowed(join(folder, 'new.db'), undefined)
})

test('files are opened together, as file managers name them', async () => {
  const [csv, script, database] = ['users.csv', 'a report.sql', 'places'].map((name) =>
    join(folder, name),
  )
  // The address writes the space of "a report.sql" as %20, which has to be decoded again. Both
  // names are absolute, so the working folder `/` plays no part.
  await router.handleArguments([csv!, pathToFileURL(script!).href], '/')
  await router.handleArguments([pathToFileURL(database!).href], '/') // known by its content alone
  const data = { files: [csv], problems: [] }
  expect(router.takePending()).toMatchObject([
    { kind: 'files', data, scripts: [{ name: 'a report.sql' }] },
    { kind: 'connect', prefill: { engine: 'sqlite', database } },
  ])
})

test('a file that cannot be opened is named', async () => {
  await router.handleArguments(['--ketrel-open=notes.txt'], folder)
  // An unsupported file is no error action: it comes as a problem beside an empty list of files.
  const problems = [expect.stringMatching(/^notes\.txt: Unsupported file type/)]
  expect(router.takePending()).toMatchObject([{ kind: 'files', data: { files: [], problems } }])
})

test.each([
  [['--ketrel-open=nothing'], `Nothing to open at ${join(folder, 'nothing')}`],
  [['--ketrel-open=postgres://db1?sslmode=strict'], 'Unknown sslmode "strict"'],
  [['--ketrel-import=users.csv', into, '--ketrel-table=1users'], '"1users" is not a table name'],
  [
    ['--ketrel-import=users.csv', '--ketrel-into=clickhouse://db1/default', '--ketrel-table=a'],
    'Files cannot be imported into ClickHouse, only into PostgreSQL.',
  ],
  [['--ketrel-import=team', into, '--ketrel-table=a'], `Cannot read ${join(folder, 'team')}`],
])('%o tells what is wrong', async (args, message) => {
  // Whether the router reports the fault itself or something it calls throws, the page gets one
  // error action and the promise resolves. The folder `team` exists, but an import needs a file.
  await router.handleArguments(args, folder)
  expect(router.takePending()).toEqual([{ kind: 'error', message }])
})
