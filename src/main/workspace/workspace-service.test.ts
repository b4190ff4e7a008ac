/*
 * Runs a real `WorkspaceService` against real folders, symbolic links and git clones below one
 * temporary folder. `put` changes files behind the service's back, as a colleague's editor or a
 * pull would, while the service's own methods make the user's changes. What others change arrives
 * through `onChange` and is collected in `changes`; the rest is read from results and from disk.
 * The tests share the temporary folder and one vault, so each workspace needs a root of its own.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { openTestStore } from '../../../tests/support/store'
import type { WorkspaceSnapshot } from '../../shared/workspace/workspace-files'
import { WorkspaceService } from './workspace-service'

/**
 * The system's temporary folder can itself be a link, as on macOS. The service keeps its root
 * without links, so the paths built here start from the resolved one too.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ketrel-workspace-')))
atEnd(() => rmSync(folder, { recursive: true, force: true }))
const { vault } = openTestStore()

/**
 * Numbers the roots. A workspace's id is a hash of its root, so the two tests that both call their
 * profile `prod` don't meet each other's secrets in the shared vault.
 */
let workspaces = 0

/** A folder with these files below `.ketrel`. */
function newWorkspace(files: Record<string, unknown> = {}): string {
  const root = join(folder, `team-${++workspaces}`)
  mkdirSync(root)
  // Without files the root stays empty, and `.ketrel` itself comes only with a later `put`.
  for (const [path, content] of Object.entries(files)) put(root, path, content)
  return root
}

/**
 * Text and buffers are written byte for byte, so a test can plant broken JSON or bytes that are
 * not UTF-8. Other values become JSON.
 */
function put(root: string, path: string, content: unknown): string {
  const file = join(root, '.ketrel', path)
  mkdirSync(dirname(file), { recursive: true })
  const isText = typeof content === 'string' || Buffer.isBuffer(content)
  writeFileSync(file, isText ? content : JSON.stringify(content))
  return file
}

/**
 * `env` defaults to an empty object because the service falls back to `process.env` when it gets
 * none, and results would then depend on the machine.
 */
function newService(env: Record<string, string> = {}) {
  const changes: (WorkspaceSnapshot | null)[] = []
  const onChange = (snapshot: WorkspaceSnapshot | null) => void changes.push(snapshot)
  const service = new WorkspaceService({ secrets: vault, onChange, env })
  atEnd(() => service.close())
  return { service, changes }
}

const query = { name: 'Report', variables: {}, sql: 'SELECT 1' }

test('two copies shared through git edit one query, and the second is asked', async () => {
  const [shared, ann, bob] = ['shared', 'ann', 'bob'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  // The identity is passed with each call, so that commits also work where git has no user
  // configured.
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.org', ...args], { cwd })
  git(folder, 'init', '--bare', '-q', '-b', 'main', shared)
  for (const copy of [ann, bob]) git(folder, 'clone', '-q', shared, copy)

  const { service: onAnns } = newService()
  await onAnns.open(ann)
  // Without a path the file is named after the query: "Report" becomes `report.sql`.
  const first = await onAnns.writeQuery(query)
  expect(first).toMatchObject({ ok: true, path: 'report.sql' })
  git(ann, 'add', '.')
  git(ann, 'commit', '-qm', 'Add the report')
  // `HEAD:main` names the target branch, whatever the clone calls its own.
  git(ann, 'push', '-q', 'origin', 'HEAD:main')
  git(bob, 'pull', '-q', 'origin', 'main')

  const { service: onBobs } = newService()
  const { rev, path } = (await onBobs.open(bob)).queries[0]!
  // Ann's copy accepts a `rev` that was read from Bob's. It must therefore depend on what the file
  // says, not on its place or date, which differ between clones.
  const edited = await onAnns.writeQuery({ ...query, path, sql: 'SELECT 2', baseRev: rev })
  expect(edited).toMatchObject({ ok: true })
  git(ann, 'commit', '-qam', 'Edit the report')
  git(ann, 'push', '-q', 'origin', 'HEAD:main')
  git(bob, 'pull', '-q', 'origin', 'main')

  // Bob's edit still builds on the `rev` of SELECT 1, while the pull has put SELECT 2 into his
  // file.
  const late = { ...query, path, sql: 'SELECT 3', baseRev: rev }
  const currentRev = edited.ok && edited.rev
  expect(await onBobs.writeQuery(late)).toEqual({ ok: false, conflict: true, currentRev })
  expect((await onBobs.readQuery(path))?.sql).toBe('SELECT 2')
  expect(await onBobs.writeQuery({ ...late, overwrite: true })).toMatchObject({ ok: true })
  expect((await onBobs.readQuery(path))?.sql).toBe('SELECT 3')
  // A query without a path is a new one, so it takes the next free name instead of replacing
  // `report.sql`.
  expect(await onBobs.writeQuery(query)).toMatchObject({ path: 'report-2.sql' })

  // A colleague has renamed it. The old name comes back only if the user wants that.
  await onBobs.deleteQuery(path)
  expect(await onBobs.writeQuery(late)).toEqual({ ok: false, conflict: true, currentRev: null })
  expect(await onBobs.readQuery(path)).toBeNull()
  expect(await onBobs.writeQuery({ ...late, overwrite: true })).toMatchObject({ ok: true, path })
})

test('what others change shows within a second, also replaced and new files', async () => {
  const root = newWorkspace()
  const { service, changes } = newService()
  await service.open(root)
  // Looks at the latest snapshot every 20 ms. Before the first one arrives the names are
  // undefined, which fails the expectation and makes it try again.
  const shown = async (name: string) => {
    const names = () => changes.at(-1)?.queries.map((query) => query.name)
    await vi.waitFor(() => expect(names()).toContain(name), { timeout: 1_000, interval: 20 })
  }
  const named = (name: string) => `-- ketrel:query\n-- name: ${name}\n\nSELECT 1`
  const file = put(root, 'queries/a.sql', named('one')) // with the first `.ketrel`
  await shown('one')
  // Many editors save by renaming a new file over the old one. The second round shows that
  // watching outlives the first replacement.
  for (const name of ['two', 'three']) {
    writeFileSync(`${file}.new`, named(name))
    renameSync(`${file}.new`, file)
    await shown(name)
  }
  // Two folder levels appear at once, then a file in the inner one changes, so new folders have to
  // be watched as well.
  put(root, 'queries/deep/er/b.sql', named('four'))
  await shown('four')
  put(root, 'queries/deep/er/b.sql', named('five'))
  await shown('five')

  service.close()
  // After `close` no workspace is open, and `#tellChange` drops even a snapshot it was already
  // waiting for. The 400 ms give a late event time to show up.
  const before = changes.length
  put(root, 'queries/a.sql', 'SELECT 6')
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(changes).toHaveLength(before)
})

test('a broken file is named or left out, and the rest loads', async () => {
  const outside = join(folder, 'outside.sql')
  writeFileSync(outside, 'SELECT secret')
  const notebook = { version: 1, name: 'Notes', cells: [{ id: 'a', kind: 'md', content: '#' }] }
  // `huge.sql` is one byte over the limit, 1,048,577 against 1,048,576. In `latin.sql` the é is a
  // single byte, which is not valid UTF-8 before a quote.
  const root = newWorkspace({
    'connections.json': '{',
    'snippets.json': { version: 1, snippets: [{ name: 'Top', prefix: 'top', body: 'x' }, {}] },
    'queries/good.sql': 'SELECT 1',
    'queries/huge.sql': 'x'.repeat(2 ** 20 + 1),
    'queries/latin.sql': Buffer.from("SELECT 'café'", 'latin1'),
    'notebooks/notes.ketrel-notebook.json': notebook,
    'notebooks/newer.ketrel-notebook.json': { ...notebook, version: 2 },
  })
  symlinkSync(outside, join(root, '.ketrel/queries/link.sql'))
  const { service } = newService()
  const snapshot = await service.open(root)
  // Arrays have to match in length here, so the linked query and the notebook of version 2 are
  // missing from the lists and from `problems` alike.
  expect(snapshot).toMatchObject({
    queries: [{ path: 'good.sql' }],
    snippets: [{ prefix: 'top', description: '' }],
    notebooks: [{ file: 'notes.ketrel-notebook.json', cellCount: 1 }],
    problems: [
      'connections.json is not valid JSON',
      'huge.sql is larger than 1 MiB',
      'latin.sql is not UTF-8 text',
      expect.stringMatching(/^snippets\[1\]: /),
    ],
  })

  // What cannot be read is not taken for a missing file, nor replaced.
  for (const path of ['huge.sql', 'latin.sql']) {
    expect(await service.writeQuery({ ...query, path })).toMatchObject({
      ok: false,
      conflict: true,
    })
  }
  // The limit counts bytes: 600,000 characters would fit, but each é takes two bytes in UTF-8,
  // which makes 1,200,000.
  const sql = 'é'.repeat(600_000)
  await expect(service.writeQuery({ ...query, sql })).rejects.toThrow('at most 1 MiB')
  put(root, 'queries/folder.sql/inside', '')
  // Even `overwrite` doesn't replace a folder that has the name of a query.
  const overFolder = { ...query, path: 'folder.sql', overwrite: true }
  await expect(service.writeQuery(overFolder)).rejects.toThrow(
    'folder.sql cannot be written: it is a folder.',
  )
  expect((await service.snapshot()).queries).toHaveLength(1)
})

test('a folder that was moved is not made anew by a save', async () => {
  const root = newWorkspace({ 'queries/a.sql': 'SELECT 1' })
  const { service, changes } = newService()
  await service.open(root)
  renameSync(root, `${root}-moved`)
  // Creating missing parent folders as usual would bring back an empty workspace at the old place
  // and hide the move.
  await expect(service.writeQuery({ ...query, path: 'a.sql' })).rejects.toThrow(
    'not there any more',
  )
  expect(existsSync(root)).toBe(false)
  rmSync(`${root}-moved`, { recursive: true })
  // The workspace still counts as open, so the failed read in `current` is reported as null.
  await vi.waitFor(() => expect(changes).toEqual([null]))
})

test('nothing leads outside the folder', async () => {
  const elsewhere = newWorkspace({ 'queries/theirs.sql': 'SELECT 1' })
  const root = newWorkspace({ 'queries/a.sql': 'SELECT 1' })
  const { service, changes } = newService()
  await service.open(root)
  // The links are made after `open`, so a check at opening alone would miss them.
  symlinkSync(join(elsewhere, '.ketrel/queries'), join(root, '.ketrel/queries/out'))
  symlinkSync(join(elsewhere, '.ketrel'), join(root, '.ketrel/notebooks'))
  for (const path of ['../x.sql', '/tmp/x.sql', 'a/../../x.sql', 'C:\\x.sql', 'a//b.sql']) {
    await expect(service.writeQuery({ ...query, path })).rejects.toThrow('Invalid query path')
  }
  await expect(service.writeQuery({ ...query, path: 'a.txt' })).rejects.toThrow('must end in .sql')
  // This path is well formed as text. Only following the link `out` shows where it leads.
  await expect(service.writeQuery({ ...query, path: 'out/x.sql' })).rejects.toThrow(
    'outside the workspace',
  )
  await expect(service.deleteQuery('out/theirs.sql')).rejects.toThrow('outside the workspace')
  await expect(service.readNotebook('../x.ketrel-notebook.json')).rejects.toThrow(
    'Invalid file name',
  )
  await expect(service.writeNotebook({ name: 'x', cells: [] }, null, {})).rejects.toThrow('outside')
  expect(readdirSync(join(elsewhere, '.ketrel'))).toEqual(['queries'])
  expect((await service.snapshot()).problems).toEqual(['notebooks: Path is outside the workspace'])

  const linked = newWorkspace()
  symlinkSync(join(elsewhere, '.ketrel'), join(linked, '.ketrel'))
  await expect(service.open(linked)).rejects.toThrow('outside the workspace')
  expect(changes.at(-1)).toBeNull() // the former one is closed, and the page has to learn of it
})

test('a password goes only to the server and login that it was typed for', async () => {
  const profile = { id: 'prod', name: 'Prod', host: 'db1', user: 'app' }
  const files = (fields: object) => ({ version: 1, connections: [{ ...profile, ...fields }] })
  const root = newWorkspace({ 'connections.json': files({}) })
  const { service } = newService()
  const { id: workspaceId } = await service.open(root)
  const id = `ws:${workspaceId}:prod`
  // Takes a snapshot, which also reads the profiles anew. `connectConfig` uses them as last read,
  // so it sees an edited file only after such a call.
  const state = async () => (await service.snapshot()).profiles[0]
  expect(await state()).toMatchObject({
    needsPassword: true,
    hasPassword: false,
    summary: 'app@db1:5432',
  })

  service.setPassword('prod', 'geheim')
  expect(await state()).toMatchObject({ needsPassword: false, hasPassword: true })
  expect(service.connectConfig(id)).toMatchObject({ id, host: 'db1', password: 'geheim' })
  expect((await service.profileConfig('prod')).config.password).toBe('')
  expect(readFileSync(join(root, '.ketrel/connections.json'), 'utf8')).not.toContain('geheim')

  // The profile keeps its id, but the password was typed for `db1` and must not follow it to
  // another host.
  put(root, 'connections.json', files({ host: 'evil.example' }))
  expect(await state()).toMatchObject({ needsPassword: true, hasPassword: false })
  expect(service.connectConfig(id)).toMatchObject({ host: 'evil.example', password: '' })

  // An empty password is an answer too: nothing is stored to send, yet the user is not asked
  // again.
  service.setPassword('prod', '')
  expect(await state()).toMatchObject({ needsPassword: false, hasPassword: false })
  put(root, 'connections.json', files({}))
  await service.snapshot()
  // Returning to `db1` doesn't bring the first password back, since the later answer took its
  // place.
  expect(service.connectConfig(id)!.password).toBe('')

  service.close()
  expect(() => service.connectConfig(id)).toThrow('That workspace is not open')
  expect(service.connectConfig('saved')).toBeUndefined()
})

test('a secret of this machine goes to no server before the user has accepted it', async () => {
  const files = (fields: object) => ({
    version: 1,
    connections: [{ id: 'prod', name: 'Prod', host: 'db1', ...fields }],
  })
  // Single quotes keep `${TOKEN}` as literal text, which the service fills in from `env`.
  const root = newWorkspace({ 'connections.json': files({ user: 'app-${TOKEN}' }) })
  const { service } = newService({ TOKEN: 'geheim', DB_HOST: 'db2' })
  const { id: workspaceId } = await service.open(root)
  const connect = async (fields?: object) => {
    if (fields) put(root, 'connections.json', files(fields))
    await service.snapshot()
    return service.connectConfig(`ws:${workspaceId}:prod`)
  }
  await expect(connect()).rejects.toThrow('sends values of this machine')
  const values = service.unacceptedValues('prod')!
  expect(values).toMatchObject({ variables: ['TOKEN'], server: 'db1:5432' })
  service.acceptValues('prod', values)
  expect(await connect()).toMatchObject({ user: 'app-geheim' })

  // Acceptance holds for one server: the same variable has to be accepted again for another host.
  const moved = { user: 'app-${TOKEN}', host: 'evil.example' }
  await expect(connect(moved)).rejects.toThrow('sends values of this machine')
  // As part of a host name the value would already leave the machine when the name is looked up.
  await expect(connect({ host: '${TOKEN}.evil.example' })).rejects.toThrow('sends values')
  // The default `app` comes from the file itself, and a variable that is the whole host merely
  // chooses the server, so neither needs acceptance.
  const harmless = { user: '${NOT_SET:-app}', host: '${DB_HOST}' }
  expect(await connect(harmless)).toMatchObject({ user: 'app', host: 'db2' })
})

test('of more than 2,000 queries the rest is named, and no quick change is missed', async () => {
  const root = newWorkspace()
  const text = (name: string) => `-- ketrel:query\n-- name: ${name}\n\nSELECT 1`
  // Counts from 0 to 2,000 inclusive, which makes 2,001 files, one more than are read.
  for (let number = 0; number <= 2_000; number++) {
    put(root, `queries/team-${number % 40}/${number}.sql`, text('former'))
  }
  const { service } = newService()
  const { queries, problems } = await service.open(root)
  expect(queries).toHaveLength(2_000)
  expect(problems).toEqual(['More than 2000 query files; the rest are ignored'])

  const { path } = queries[7]!
  // Each name has six letters like "former", and the date is set to the same second. From the
  // second round on, size and date equal those before, so a cache that compares just these would
  // return the old name.
  for (const name of ['second', 'third_', 'fourth']) {
    const file = put(root, `queries/${path}`, text(name)) // as long as before
    utimesSync(file, 1, 1) // as tools that keep dates do
    expect((await service.snapshot()).queries[7]!.name).toBe(name)
  }
})
