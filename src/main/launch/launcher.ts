// The `ketrel` command for terminals and AI clients: where it lies, and how it gets to where shells find it.

import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { ShellFacts } from '../../desktop/desktop-shell'

/** Every copy has these words in it, by which we know it as ours. */
const OWN_WORDS = 'command-line companion for the Ketrel'
const NO_PROGRAM = 'KETREL_APP="${KETREL_APP:-}"'

export const userFolder = () => join(homedir(), '.local', 'bin')
export const SYSTEM_FOLDER = '/usr/local/bin'

export function launcherScript({
  platform,
  resourcesFolder,
}: Pick<ShellFacts, 'platform' | 'resourcesFolder'>): string {
  return join(resourcesFolder, 'bin', platform === 'win32' ? 'ketrel.cmd' : 'ketrel')
}

/** Returns the path of the `ketrel` command that a terminal would find, or undefined when none of them is ours. */
export function installedLauncher(
  folders: readonly string[] = [userFolder(), SYSTEM_FOLDER, '/usr/bin'],
): string | undefined {
  if (process.platform === 'win32') return undefined
  const paths = folders.map((folder) => join(folder, 'ketrel'))
  return paths.find((path) => existsSync(path) && isOwnLauncher(path))
}

/**
 * Installs the command and returns its path. The files within an AppImage are gone when it ends, so that
 * one gets a copy of the script that names the AppImage itself; any other installation is linked to, and
 * stays the same across updates.
 */
export function installLauncher(script: string, folder: string, appImage?: string): string {
  if (!existsSync(script)) throw new Error('The launcher script is not part of this build')
  const text = readFileSync(script, 'utf8')
  if (!text.includes(NO_PROGRAM)) throw new Error('The launcher script is unexpected')
  const path = join(folder, 'ketrel')
  mkdirSync(folder, { recursive: true })
  if (lstatSync(path, { throwIfNoEntry: false })) {
    if (!isOwnLauncher(path)) {
      throw new Error(`${path} already exists and is not the Ketrel launcher`)
    }
    rmSync(path)
  }
  if (appImage === undefined) symlinkSync(script, path)
  else {
    const named = text.replace(NO_PROGRAM, () => `KETREL_APP="${withinQuotes(appImage)}"`)
    writeFileSync(path, named, { mode: 0o755 })
  }
  return path
}

export function isOnPath(folder: string, path = process.env.PATH ?? ''): boolean {
  return path.split(delimiter).includes(folder)
}

/** Whether the file is our command, or a link to that of a version that may have been removed. */
function isOwnLauncher(path: string): boolean {
  try {
    if (lstatSync(path).isSymbolicLink() && /[/\\]bin[/\\]ketrel$/.test(readlinkSync(path))) {
      return true
    }
    return readFileSync(path, 'utf8').includes(OWN_WORDS)
  } catch {
    return false
  }
}

function withinQuotes(path: string): string {
  return path.replace(/["\\$`]/g, '\\$&')
}
