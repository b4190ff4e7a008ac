// Where this user keeps documents and downloads. Linux lets users rename and move both, also to a share that
// doesn't answer, so nobody looks here whether they exist.
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export interface UserFolders {
  readonly home: string
  readonly documents: string
  readonly downloads: string
}

export function userFolders(env: NodeJS.ProcessEnv = process.env, home = homedir()): UserFolders {
  const settings = process.platform === 'linux' ? readSettings(env, home) : ''
  const folder = (key: string, usual: string) => {
    const path = new RegExp(`^XDG_${key}_DIR="(.*)"$`, 'm').exec(settings)?.[1]
    return path?.replace(/^\$HOME(?=\/|$)/, home) ?? join(home, usual)
  }
  return {
    home,
    documents: folder('DOCUMENTS', 'Documents'),
    downloads: folder('DOWNLOAD', 'Downloads'),
  }
}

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
