/*
 * Runs chooseInstaller over a table of platforms, paths and environments, and looks for a phrase
 * in the outcome: "itself" for an installation that can update, otherwise part of the reason given
 * to the user. The package type is read from disk, so two temporary folders are made first and
 * removed after the last row.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { chooseInstaller } from './choose-installer'

const mount = mkdtempSync(join(tmpdir(), 'ketrel-mount-'))
const packaged = mkdtempSync(join(tmpdir(), 'ketrel-package-'))
writeFileSync(join(packaged, 'package-type'), 'deb\n')
afterAll(() => {
  for (const folder of [mount, packaged]) rmSync(folder, { recursive: true, force: true })
})

/**
 * APPDIR ends in a slash and the resources folder does not, so the first row passes only while
 * isWithin drops trailing slashes.
 */
const appImage = { APPIMAGE: '/home/ann/Ketrel.AppImage', APPDIR: `${mount}/` }
const windows = { ProgramFiles: 'C:\\Program Files\\' }

test.each([
  ['itself', 'linux', mount, '', appImage],
  ['cannot update itself', 'linux', '/opt/other', '', appImage],
  ['administrator rights', 'linux', packaged, '', { ...appImage, APPDIR: packaged }],
  ['itself', 'win32', '', 'C:\\Users\\ann\\AppData\\Ketrel\\node.exe', windows],
  ['all-users install', 'win32', '', 'c:/program files/Ketrel/node.exe', windows],
  ['itself', 'win32', '', 'C:\\Program Files (x86)\\Ketrel\\node.exe', windows],
  ['portable build', 'win32', '', 'D:\\node.exe', { PORTABLE_EXECUTABLE_FILE: 'D:\\Ketrel.exe' }],
  ['Move Ketrel to Applications', 'darwin', '', '/private/AppTranslocation/K.app/Contents/n', {}],
] as const)('what updates it: %s, on %s', (words, platform, resourcesFolder, program, env) => {
  const choice = chooseInstaller({
    facts: { platform, resourcesFolder, dataFolder: '', appVersion: '3.1.0' },
    env,
    program,
    processor: 'x64',
    startAgain: async () => {},
  })
  expect(choice.kind === 'self' ? 'itself' : choice.reason).toContain(words)
})
