// Which installed browser draws the window? Any of the Chromium family does.
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findProgram } from '../files/in-file-process'

const LINUX_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
]
const MAC_PROGRAMS = [
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Chromium.app/Contents/MacOS/Chromium',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
]
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

/** Folders of the system itself, which are looked through at once. Others may lie on a share that doesn't answer. */
const NEAR = /^(?:\/(?:usr|bin|opt|snap|Applications)\/|[A-Z]:\\Program Files)/

/** Returns the program's path. When the machine has no such browser, fails with a message for the terminal. */
export async function findBrowser(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): Promise<string> {
  if (env.KETREL_BROWSER) {
    if (await firstProgram([env.KETREL_BROWSER])) return env.KETREL_BROWSER
    throw new Error(`KETREL_BROWSER names ${env.KETREL_BROWSER}, which cannot be started.`)
  }
  const found = await firstProgram(candidates(env, platform))
  if (found) return found
  throw new Error(
    'Ketrel shows its window with an installed browser and found none. ' +
      'Install Chromium, Google Chrome or Microsoft Edge, or set KETREL_BROWSER to its program.',
  )
}

async function firstProgram(paths: string[]): Promise<string | undefined> {
  return paths.find((path) => NEAR.test(path) && isProgram(path)) ?? findProgram(paths)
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
