/*
 * Searches a temporary folder of real files, because the mode and kind of a file decide whether it
 * counts as a program. One helper writes executable files there, the other turns folders of it
 * into a PATH. The tests share this tree, so what one leaves behind is there for the next.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { atEnd } from '../../../../../tests/support/at-end'
import { searchAgent, type SearchPlaces } from './find-agent'
import { launchCommand } from './launch-command'

const root = mkdtempSync(join(tmpdir(), 'ketrel-find-'))
atEnd(() => rmSync(root, { recursive: true }))

function put(path: string, text = '#!/bin/sh\n'): string {
  const file = join(root, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text, { mode: 0o755 })
  return file
}

const home = join(root, 'home')
const places = (...folders: string[]): SearchPlaces => ({
  platform: 'linux',
  env: { PATH: folders.map((folder) => join(root, folder)).join(delimiter), SHELL: '' },
  home,
})

test('the first program on PATH that can run is taken, then the login shell and usual folders', async () => {
  const usual = put('home/.local/bin/codex')
  // Two decoys precede the real program on PATH: a file that may not be executed in a, and a
  // folder named codex in b.
  chmodSync(put('a/codex'), 0o644)
  mkdirSync(join(root, 'b/codex'), { recursive: true })
  const found = put('c/codex')
  await expect(searchAgent('codex', '', places('a', 'b', 'c'))).resolves.toEqual({
    path: found,
    source: 'path',
  })
  const ofShell = put('d/codex')
  // Ignores its arguments and greets first; the lookup takes the last line that starts with a
  // slash.
  const shell = put('shell', `#!/bin/sh\necho Welcome; echo ${ofShell}\n`)
  const withShell = { ...places('a'), env: { PATH: '', SHELL: shell } }
  await expect(searchAgent('codex', '', withShell)).resolves.toEqual({
    path: ofShell,
    source: 'login-shell',
  })
  // The program in this folder can run, but a relative folder is skipped, so the search falls
  // through to the usual one.
  const fromHere = relative(process.cwd(), dirname(found))
  for (const PATH of [join(root, 'a'), fromHere]) {
    const search = searchAgent('codex', '', { ...places(), env: { PATH, SHELL: '' } })
    await expect(search).resolves.toEqual({ path: usual, source: 'common' })
  }
  await expect(searchAgent('claude-code', '', places('c'))).resolves.toBeUndefined()
})

test('a chosen path is taken or nothing, and never another program', async () => {
  const chosen = put('my own/claude')
  // Lies on PATH, so a fallback from a wrong choice would find it.
  put('path/claude')
  const search = (path: string) => searchAgent('claude-code', path, places('path'))
  await expect(search(` ${chosen} `)).resolves.toEqual({ path: chosen, source: 'override' })
  // Another name, an ending that is not stripped, and the right name without a file.
  for (const wrong of [put('path/rm'), put('my own/claude.sh'), join(root, 'missing/claude')]) {
    await expect(search(wrong)).resolves.toBeUndefined()
  }
})

test('on Windows a script of npm is passed over, since a shell would read our arguments', async () => {
  const onWindows = { platform: 'win32', env: { Path: join(root, 'npm') }, home } as const
  const script = put('npm/codex.cmd', '@node "%~dp0\\node_modules\\codex\\bin\\codex.js" %*')
  await expect(searchAgent('codex', '', onWindows)).resolves.toMatchObject({ path: script })
  expect(await launchCommand(script, ['--version'], 'win32')).toEqual({
    command: 'node',
    args: [expect.stringMatching(/npm\\node_modules\\codex\\bin\\codex\.js$/), '--version'],
  })
  const native = put('npm/claude.cmd', '"%dp0%\\claude.exe" %*')
  expect((await launchCommand(native, [], 'win32')).command).toMatch(/npm\\claude\.exe$/)
  // A target that is not given relative to the script's folder is not matched, so the script stays
  // the command.
  const elsewhere = put('npm/other.cmd', '"C:\\tools\\codex.js" %*')
  expect(await launchCommand(elsewhere, [], 'win32')).toEqual({ command: elsewhere, args: [] })
})
