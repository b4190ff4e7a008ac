import { expect, test } from 'vitest'
import { parseToolMajor } from '../../shared/admin/tool-major'
import { detectTools, toolCandidates, usualFolders } from './find-tools'

test('the chosen folder comes first, and none is tried twice', () => {
  const chosenFolder = 'C:\\PG\\bin\\'
  const searchPath = 'C:\\Windows;;C:\\PG\\bin'
  const places = { chosenFolder, searchPath, usualFolders: ['D:\\PG'] }
  expect(toolCandidates('psql', 'win32', places)).toEqual([
    ...['C:\\PG\\bin\\psql.exe', 'C:\\Windows\\psql.exe', 'D:\\PG\\psql.exe'],
  ])
  const blank = { chosenFolder: '  ', searchPath: '/a:/b/', usualFolders: [] }
  expect(toolCandidates('psql', 'linux', blank)).toEqual(['/a/psql', '/b/psql'])
})

test.each([
  ['darwin', '/opt/homebrew/opt/postgresql@17/bin'],
  ['darwin', '/Library/PostgreSQL/16/bin'],
  ['win32', 'C:\\Program Files\\PostgreSQL\\18\\bin'],
  ['linux', '/usr/lib/postgresql/15/bin'],
] as const)('on %s they are looked for in %s', (platform, folder) => {
  expect(usualFolders(platform)).toContain(folder)
})

test('the real tools tell their versions', async () => {
  const tools = await detectTools('')
  expect(tools.map(({ tool }) => tool)).toEqual(['pg_dump', 'pg_restore', 'psql'])
  for (const { version, major } of tools) expect(version).toContain(` ${major}.`)
})

test.each([
  ['psql (PostgreSQL) 9.6.24', 9.6],
  ['pg_restore (PostgreSQL) 18beta1', 18],
  ['pg_dump (PostgreSQL) 16.2', 16],
  ['unknown', null],
])('%s is version %s', (text, major) => {
  expect(parseToolMajor(text)).toBe(major)
})
