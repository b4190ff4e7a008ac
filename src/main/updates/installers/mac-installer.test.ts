/*
 * Tests the two halves of a macOS update separately. The first test drives prepare and install
 * with a fake command runner and keeps the helper script as text, so it needs no macOS tools. The
 * second runs that script in a real shell on small folders that act as bundles, once with a new
 * version that opens and once with one that does not.
 */
import { spawnSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { macHelperScript } from './mac-helper-script'
import { macInstaller, type RunCommand } from './mac-installer'

/**
 * The apostrophe in the name tests the script's quoting, since the paths below this folder end up
 * in shell code.
 */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "ketrel's mac-"))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/**
 * The version file serves these tests alone; the installer gets its bundle information from the
 * fake runner's JSON.
 */
function writeBundle(path: string, version: string): string {
  mkdirSync(join(path, 'Contents'), { recursive: true })
  writeFileSync(join(path, 'Contents/version'), version)
  return path
}

const release = {
  bundles: ['Ketrel.app'],
  identifier: 'app.ketrel',
  version: '3.2.0',
  signed: true,
}

// Each failing row changes one property of the good release, so the expected words can be traced
// to one check.
test.each([
  ['installed', release],
  ['exactly one app bundle', { ...release, bundles: ['Ketrel.app', 'Other.app'] }],
  ['is app.other, not app.ketrel', { ...release, identifier: 'app.other' }],
  ['is version 3.1.9, expected 3.2.0', { ...release, version: '3.1.9' }],
  ['codesign verification: altered', { ...release, signed: false }],
])('a downloaded bundle is checked before it is used: %s', async (words, downloaded) => {
  const pendingFolder = newFolder()
  const commands: string[] = []
  const run: RunCommand = async (program, args) => {
    commands.push([program, ...args].join(' '))
    // The last argument shows which bundle a command is about. The installed one keeps its
    // identifier, so the `app.other` row makes the two differ instead of changing both.
    const isRunning = args.at(-1)!.startsWith('/Applications')
    if (program === '/usr/bin/ditto') {
      for (const name of downloaded.bundles) writeBundle(join(args.at(-1)!, name), '3.2.0')
    }
    const info = {
      CFBundleIdentifier: isRunning ? 'app.ketrel' : downloaded.identifier,
      CFBundleShortVersionString: downloaded.version,
    }
    const exitCode = program === '/usr/bin/codesign' && !downloaded.signed ? 1 : 0
    return { exitCode, stdout: JSON.stringify(info), stderr: 'altered\n' }
  }
  const scripts: string[] = []
  const installer = macInstaller({
    pendingFolder,
    run,
    processor: 'arm64',
    bundle: '/Applications/Ketrel.app',
    logPath: join(pendingFolder, 'helper.log'),
    startScript: async (script) => void scripts.push(readFileSync(script, 'utf8')),
  })
  const outcome = await installer.prepare!('/tmp/Ketrel-3.2.0-arm64.zip', '3.2.0').then(
    () => 'installed',
    (error: Error) => error.message,
  )
  expect(outcome).toContain(words)
  if (words === 'installed') {
    await installer.install('', { reopen: true })
    expect(scripts[0]).toContain(`pid ${process.pid}`)
    expect(commands).toContainEqual(expect.stringMatching(/^\/usr\/bin\/codesign --verify --deep/))
  } else {
    // A failed check has to clear both memory and disk: install finds nothing staged, and the
    // pending folder is empty.
    await expect(installer.install('', { reopen: true })).rejects.toThrow('no longer staged')
    expect(readdirSync(pendingFolder)).toEqual([])
  }
})

test.each([
  ['the new version takes the place of the old one', '3.2.0', ['3.2.0']],
  ['a new version that does not open gives it back', 'broken', ['broken', '3.1.0']],
])('%s', (_title, version, opened) => {
  const folder = newFolder()
  const oldBundle = writeBundle(join(folder, 'Ketrel.app'), '3.1.0')
  const stageFolder = join(folder, 'stage')
  const newBundle = writeBundle(join(stageFolder, 'Ketrel.app'), version)
  const open = join(folder, 'open')
  // The script calls this as `open -n <bundle>`, so `$2` is the bundle. Each call adds that
  // bundle's version to a log and fails if the version is `broken`. The second row therefore logs
  // `broken`, then `3.1.0` when the restored bundle is opened.
  const record = '#!/bin/sh\ncat "$2/Contents/version" >> "$0.log"; echo >> "$0.log"\n'
  writeFileSync(open, `${record}! grep -q broken "$2/Contents/version"\n`, { mode: 0o755 })
  // With a pid that has ended, `kill -0` fails at once and the script skips its wait.
  const { pid } = spawnSync('true') // has ended
  const swap = { pid, oldBundle, newBundle, stageFolder, id: 'test' }
  // `false` stands in for ditto, so the swap has to succeed by renaming alone.
  const script = macHelperScript(swap, { open, xattr: 'true', ditto: 'false' })

  const { stdout, status } = spawnSync('/bin/sh', ['-c', script], { encoding: 'utf8' })
  expect(readFileSync(`${open}.log`, 'utf8').trim().split('\n')).toEqual(opened)
  expect(readFileSync(join(oldBundle, 'Contents/version'), 'utf8')).toBe(opened.at(-1))
  expect(readdirSync(folder).filter((name) => name.startsWith('Ketrel'))).toEqual(['Ketrel.app'])
  // Bringing the old version back still counts as a failed update, hence exit code 1.
  expect(status).toBe(version === 'broken' ? 1 : 0)
  expect(stdout).toContain(version === 'broken' ? 'the old app is back' : 'update finished')
  if (version !== 'broken') expect(existsSync(stageFolder)).toBe(false)
})
