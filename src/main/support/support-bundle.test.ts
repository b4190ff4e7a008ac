import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildSupportBundle, type BundleInput } from './build-support-bundle'
import { createZip } from './create-zip'
import { createPrivacyFilter, looksLikeHostName } from './privacy-filter'
import { scrubLogLines, SQL_LINE_PLACEHOLDER } from './scrub-log-lines'

// What must never leave the machine, and who must not when the user asks for that.
const SECRETS = ['hunter2', 'sk-or-v1-abcdef123456', 'PRIVATEKEYBODY', 'ann@example.org', 'Meier']
const SQL = ['salaries', 'secret_plan']
const PEOPLE = ['db.shop.internal', 'jump.shop.internal', 'marta', 'kim.owner', '10.20.30.40']

const input: BundleInput = {
  generatedAt: '2026-01-02T03:04:05.000Z',
  app: {
    version: '3.1.0',
    packaged: false,
    locale: 'en',
    platform: 'linux',
    arch: 'x64',
    osRelease: '6.1.0-18-amd64',
    shell: 's',
    browser: 'b',
    node: 'v20',
  },
  active: { engine: 'postgres', serverVersion: '16.2' },
  connections: [
    {
      id: 'a',
      name: 'Shop on db.shop.internal',
      engine: 'postgres',
      port: 5432,
      host: 'db.shop.internal',
      user: 'marta',
      password: 'hunter2',
      database: 'shop',
      bootstrapSql: 'select * from secret_plan',
    },
    { id: 'b', name: 'file', engine: 'sqlite', database: '/home/kim.owner/data/shop.db' },
    { id: 'c', name: 'usual', engine: 'postgres', host: 'localhost', user: 'postgres' },
  ],
  settings: {
    theme: 'dark',
    openrouterApiKey: 'sk-or-v1-abcdef123456',
    connectionTags: { a: 'prod' },
    snippets: [{ sql: 'select * from salaries' }],
    savedQueries: { a: [{ sql: 'select * from salaries' }] },
    connectionSsh: {
      a: { host: 'jump.shop.internal', user: 'marta', port: 22, privateKey: 'PRIVATEKEYBODY' },
    },
  },
  mainLog: [
    '[2026-01-02] [info] [ketrel] connected to db.shop.internal as marta from 10.20.30.40',
    "[error] Duplicate entry 'ann@example.org' for key 'email'",
    '[error] Key (name)=(Meier) already exists.',
    '[info] select name',
    '  from salaries',
    "  and name = 'Meier'",
    '[info] password=hunter2 and goes on',
    "[error] reconnect failed: syntax error near 'selec secret_plan\nwhre' at line 1",
    '[error] Parser Error: syntax error\nLINE 1: selec secret_plan',
    '[error] failed at position 1 (line 1, col 1): selec secret_plan. Expected one of: SELECT',
  ].join('\n'),
  // What begins before the last 2,000 lines.
  mainLogOld: `-----BEGIN PRIVATE KEY-----\nPRIVATEKEYBODY\n-----END PRIVATE KEY-----${'\n[info] ready'.repeat(1_998)}`,
  workerLog: '[worker] ready\n',
  updateHelperLog: null,
  osUser: 'kim.owner',
}

const textOf = (isHidden: boolean) =>
  buildSupportBundle(input, { redactHostsAndUsers: isHidden })
    .map(({ text }) => text)
    .join('\n')

test('no secret, no SQL and no row is in a bundle, and on request nobody can be recognised', () => {
  const open = textOf(false)
  const hidden = textOf(true)
  const foundIn = (text: string, words: string[]) => words.filter((word) => text.includes(word))
  expect(foundIn(open, [...SECRETS, ...SQL])).toEqual([])
  expect(foundIn(open, PEOPLE)).toEqual(PEOPLE.filter((name) => name !== 'kim.owner'))
  expect(foundIn(hidden, [...SECRETS, ...SQL, ...PEOPLE])).toEqual([])
  expect(hidden).toContain('connected to host-')
  expect(hidden).toContain('"engine": "postgres"')
  expect(hidden).toContain('"osRelease": "6.1.0-18-amd64"')
  expect(hidden).toContain('"theme": "dark"')
  expect(hidden).toContain('"snippets": "[left out: 1 entries]"')
})

test.each([
  ['a statement over several lines', 'select a from b\n  more\n[next]', [1, 1, 0]],
  ['a blank line ends it', 'delete from b\nmore\n\nplain', [1, 1, 0, 0]],
  ['plain words stay', 'select the right one\nplease', [0, 0]],
])('%s', (_name, text, left) => {
  const lines = scrubLogLines(text).split('\n')
  expect(lines.map((line) => Number(line === SQL_LINE_PLACEHOLDER))).toEqual(left)
})

test.each([
  ['db.corp', true],
  ['a.b.example', true],
  ['main.log', false],
  ['3.1.0', false],
  ['6.1.0-18-amd64', false],
  ['Some.Mixed.Case', false],
])('%s looks like a host: %s', (word, isHost) => expect(looksLikeHostName(word)).toBe(isHost))

test('one name has one placeholder, and times and loopback addresses stay', () => {
  const { text } = createPrivacyFilter({ hosts: ['db.local', 'db'], users: ['ann', 'al'] })
  expect(text('DB.local and db at 12:34:56, ann@x.org, fe80::1, [::1], 127.0.0.1, al, Ann')).toBe(
    'host-1 and host-2 at 12:34:56, email-1, ip-1, [::1], 127.0.0.1, al, user-1',
  )
  expect(text('Code::Exception, std::bad_alloc, ::a')).toBe('Code::Exception, std::bad_alloc, ip-2')
  expect(text('host:2001:db8::1, node:2001:db8::1')).toBe('host:ip-3, node:ip-3')
})

test('a name with a blank or a domain is hidden as a whole', () => {
  const { text } = createPrivacyFilter({ hosts: [], users: ['CORP\\ann', 'Ann Lee'] })
  expect(text('C:\\Users\\Ann Lee\\x {"user": "CORP\\\\ann"}')).toBe(
    'C:\\Users\\<user>\\x {"user": "user-2"}',
  )
})

test('the server and the login in a URL are hidden, also where they were never saved', () => {
  const { text } = createPrivacyFilter({ hosts: ['db.local'], users: [] })
  expect(
    text('mysql://ann:***@db7.shop:1/x http://es_1:9200 http://127.0.0.1:1 x://:***@db.local/'),
  ).toBe('mysql://user-1:***@host-2:1/x http://host-3:9200 http://127.0.0.1:1 x://:***@host-1/')
})

test('another program opens the archive, and no name leads out of it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-zip-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const entry = (name: string, text = '') => ({
    name,
    data: Buffer.from(text),
    modifiedAt: new Date(2026, 0, 2, 3, 4, 6),
  })
  const file = join(folder, 'bundle.zip')
  writeFileSync(file, createZip([entry('../logs\\größe.log', 'ä'.repeat(999)), entry('empty.txt')]))
  const script = `import sys, zipfile
z = zipfile.ZipFile(sys.argv[1])
assert z.testzip() is None
for i in z.infolist(): print(i.filename, i.date_time, len(z.read(i).decode()))`
  const listed = execFileSync('python3', ['-c', script, file], {
    encoding: 'utf8',
    env: { ...process.env, PYTHONIOENCODING: 'utf8' },
  })
  expect(listed).toBe(
    'logs/größe.log (2026, 1, 2, 3, 4, 6) 999\nempty.txt (2026, 1, 2, 3, 4, 6) 0\n',
  )
  expect(() => createZip([entry('a/b'), entry('a\\b')])).toThrow('duplicate zip entry: a/b')
  expect(() => createZip([entry('../..')])).toThrow('invalid zip entry name')
})
