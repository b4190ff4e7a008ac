// What the application may want to know about itself and its machine.
import { existsSync, readFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { ShellFacts } from '../desktop-shell'

interface ChangingFacts {
  readonly dataFolder: () => string
  readonly documentsFolder: string
  readonly browserVersion: () => string
}

export function readShellFacts(changing: ChangingFacts): ShellFacts {
  const appFolder = dirname(builtFolder)
  const platform = process.platform === 'darwin' || process.platform === 'win32'
  const { version, homepage } = readDescription(appFolder)
  return {
    appVersion: version,
    ...(homepage && { projectPage: homepage }),
    get shellVersion() {
      return changing.browserVersion()
    },
    get browserVersion() {
      return changing.browserVersion().replace(/^.*\//, '')
    },
    runtimeVersion: process.versions.node,
    platform: platform ? (process.platform as 'darwin' | 'win32') : 'linux',
    // Only a checkout has the sources beside what was built from them.
    packaged: !existsSync(join(appFolder, 'src')),
    get dataFolder() {
      return changing.dataFolder()
    },
    resourcesFolder: join(appFolder, 'resources'),
    appFolder,
    documentsFolder: changing.documentsFolder,
    programPath: process.argv[1] ?? join(builtFolder, 'main.js'),
    get locale() {
      return Intl.DateTimeFormat().resolvedOptions().locale // slow, so not at every start
    },
    accountName: accountName(),
  }
}

/** Everything that was built lies beside this script, which is bundled into `dist/main.js`. */
export const builtFolder = dirname(fileURLToPath(import.meta.url))

export function usualDataFolder(env = process.env, platform = process.platform): string {
  const home = homedir()
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'Ketrel')
  if (platform === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'Ketrel')
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'Ketrel')
}

function readDescription(appFolder: string): { version: string; homepage?: string } {
  const description = readFileSync(join(appFolder, 'package.json'), 'utf8')
  return JSON.parse(description) as { version: string; homepage?: string }
}

export function accountName(): string {
  try {
    return userInfo().username
  } catch {
    return '' // an account that the machine has no entry for, as in some containers
  }
}
