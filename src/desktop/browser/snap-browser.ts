// Is a browser a snap, as Ubuntu's Chromium is, and where may it then write? Such a one can't reach the hidden
// folders of the home, where our data lies.
import { createHash } from 'node:crypto'
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'

const LONGEST_SCRIPT = 64 * 1024

export interface InstalledBrowser {
  readonly program: string
  /** Its name as a snap. */
  readonly snap?: string
}

/** The first of these programs that is no snap, or else the first. */
export function preferredBrowser(programs: readonly string[]): InstalledBrowser | undefined {
  let asSnap: InstalledBrowser | undefined
  for (const program of programs) {
    const snap = snapOf(program)
    if (snap === undefined) return { program }
    asSnap ??= { program, snap }
  }
  return asSnap
}

/** The folder for the profile. Each data folder has its own, since one profile has one user at a time. */
export function snapProfileFolder(snap: string, dataFolder: string, home: string): string {
  const id = createHash('sha256').update(dataFolder).digest('hex').slice(0, 12)
  return join(home, 'snap', snap, 'common', `ketrel-${id}`)
}

/** The snap's name; undefined for any other program. */
function snapOf(program: string): string | undefined {
  try {
    const real = realpathSync(program)
    // All commands of snaps are links to one program, which goes by the name of the link.
    if (basename(real) === 'snap') return basename(program)
    const [, name] = /^(?:\/var\/lib\/snapd)?\/snap\/([^/]+)\//.exec(real) ?? []
    return name ?? snapStartedBy(real)
  } catch {
    return undefined // whoever starts it will hear what is wrong with it
  }
}

/** Ubuntu's `chromium-browser` is a script that starts the snap. */
function snapStartedBy(program: string): string | undefined {
  if (statSync(program).size > LONGEST_SCRIPT) return undefined
  return /\/snap\/bin\/([\w-]+)/.exec(readFileSync(program, 'latin1'))?.[1]
}
