// Which installed browser draws the window? Any of the Chromium family does.
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findProgram } from '../files/in-file-process'
import { preferredBrowser, type InstalledBrowser } from './snap-browser'

const LINUX_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
]
/** The most usual one comes last: while we use it, links and clicks for the user's own browser reach us first. */
const MAC_PROGRAMS = [
  'Chromium.app/Contents/MacOS/Chromium',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  'Google Chrome.app/Contents/MacOS/Google Chrome',
]
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

/** Folders of the system itself, which are looked through at once. Others may lie on a share that doesn't answer. */
const NEAR = /^(?:\/(?:usr|bin|opt|snap|var\/lib\/snapd|Applications)\/|[A-Z]:\\Program Files)/

/** Prefers a browser that is no snap. When the machine has none at all, fails with a message for the user. */
export async function findBrowser(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): Promise<InstalledBrowser> {
  const { KETREL_BROWSER: chosen } = env
  const found = await firstBrowser(chosen ? [chosen] : candidates(env, platform))
  if (found) return found
  throw new Error(
    chosen
      ? `KETREL_BROWSER names ${chosen}, which cannot be started.`
      : 'Ketrel shows its window with an installed browser and found none. ' +
          'Install Chromium, Google Chrome or Microsoft Edge, or set KETREL_BROWSER to its program.',
  )
}

async function firstBrowser(paths: string[]): Promise<InstalledBrowser | undefined> {
  const near = preferredBrowser(paths.filter((path) => NEAR.test(path) && isProgram(path)))
  if (near) return near
  const program = await findProgram(paths)
  return program === undefined ? undefined : { program }
}

function candidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '', 'Applications')]
    return MAC_PROGRAMS.flatMap((program) => folders.map((folder) => join(folder, program)))
  }
  if (platform === 'win32') {
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA]
    return WINDOWS_PROGRAMS.flatMap((program) =>
      folders.flatMap((folder) => (folder ? [join(folder, program)] : [])),
    )
  }
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder !== '')
  return LINUX_NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
