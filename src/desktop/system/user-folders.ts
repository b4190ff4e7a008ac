// Where this user keeps documents and downloads. Linux lets users rename and move both, also to a share that
// doesn't answer, and Windows may keep them in its cloud folder. So nobody looks here whether they exist.
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export interface UserFolders {
  readonly home: string
  readonly documents: string
  readonly downloads: string
}

export function userFolders(env: NodeJS.ProcessEnv = process.env, home = homedir()): UserFolders {
  const found = FOLDERS_OF[process.platform]?.(env, home) ?? {}
  return {
    home,
    documents: found.documents ?? join(home, 'Documents'),
    downloads: found.downloads ?? join(home, 'Downloads'),
  }
}

type FoundFolders = Partial<Pick<UserFolders, 'documents' | 'downloads'>>

const FOLDERS_OF: Partial<
  Record<NodeJS.Platform, (env: NodeJS.ProcessEnv, home: string) => FoundFolders>
> = {
  linux: (env, home) => {
    const settings = readSettings(env, home)
    const folder = (key: string) =>
      new RegExp(`^XDG_${key}_DIR="(.*)"$`, 'm')
        .exec(settings)?.[1]
        ?.replace(/^\$HOME(?=\/|$)/, home)
    return { documents: folder('DOCUMENTS'), downloads: folder('DOWNLOAD') }
  },
  win32: (env) => {
    const asked = spawnSync('reg', ['query', SHELL_FOLDERS], {
      encoding: 'utf8',
      windowsHide: true,
    })
    return foldersInRegistry(asked.stdout ?? '', env)
  },
}

const SHELL_FOLDERS =
  'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** Reads lines such as `Personal    REG_EXPAND_SZ    %USERPROFILE%\OneDrive\Documents`. */
export function foldersInRegistry(answer: string, env: NodeJS.ProcessEnv): FoundFolders {
  const variables = new Map(
    Object.entries(env).map(([name, value]) => [name.toUpperCase(), value ?? '']),
  )
  const folder = (name: string) => {
    const line = answer.split(/\r?\n/).find((line) => line.trim().startsWith(`${name} `))
    const path = line?.split(/ REG_(?:EXPAND_)?SZ /)[1]?.trim()
    const isReadable = path && !path.includes('\uFFFD') // other letters than ours, in the code page of the terminal
    if (!isReadable) return undefined
    return path.replace(/%([^%]+)%/g, (_, name: string) => variables.get(name.toUpperCase()) ?? '')
  }
  return { documents: folder('Personal'), downloads: folder(DOWNLOADS) }
}

const DOWNLOADS = '{374DE290-123F-4565-9164-39C4925E467B}'

function readSettings(env: NodeJS.ProcessEnv, home: string): string {
  try {
    return readFileSync(
      join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'),
      'utf8',
    )
  } catch {
    return '' // this desktop keeps none
  }
}
