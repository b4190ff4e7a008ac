// Replaces the one file that an AppImage is. The new version takes the old one's name, so that links and
// launchers stay right, and the old one stays beside it until the new one has started.

import { chmod, copyFile, link, open, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { syncFolder } from '../../files/write-file-atomic'
import { logger } from '../../log/logger'
import type { Installer } from './installer'

export interface AppImageSetup {
  readonly appImage: string
  readonly version: string // the running one
  readonly startAgain: (program: string) => Promise<void>
}

export function appImageInstaller({ appImage, version, startAgain }: AppImageSetup): Installer {
  const previous = `${appImage}.ketrel-prev-${version}`
  return {
    choose: (files) => files.find(({ url }) => url.endsWith('.AppImage')),
    worksWithoutReopening: true,
    tidy: () => removePreviousVersions(appImage, version),
    async install(file, { reopen }) {
      const next = `${appImage}.ketrel-next`
      try {
        await copyFile(file, next) // maybe from another disk
        await chmod(next, 0o755)
        await flush(next)
        await keepPrevious(appImage, previous)
        await rename(next, appImage)
        syncFolder(dirname(appImage))
      } catch (error) {
        await rm(next, { force: true })
        throw error
      }
      if (!reopen) return
      try {
        await startAgain(appImage)
      } catch (error) {
        await rename(previous, appImage)
        throw error
      }
    },
  }
}

/** The running version has started, so those before it are not needed any more. */
async function removePreviousVersions(appImage: string, version: string): Promise<void> {
  const folder = dirname(appImage)
  const prefix = `${basename(appImage)}.ketrel-prev-`
  for (const name of await readdir(folder)) {
    const kept = name.startsWith(prefix) ? name.slice(prefix.length) : version
    if (kept !== version && /^\d+\.\d+\.\d+(-[\w.-]+)?$/.test(kept)) {
      await rm(join(folder, name), { force: true })
    }
  }
}

async function keepPrevious(appImage: string, previous: string): Promise<void> {
  await rm(previous, { force: true })
  try {
    await link(appImage, previous).catch(() => copyFile(appImage, previous)) // not every disk has links
  } catch (error) {
    logger.warn('[updater] the previous version cannot be kept beside the new one:', error)
  }
}

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r')
  await file.sync().finally(() => file.close())
}
