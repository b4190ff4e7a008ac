// What the publisher set for this build: where updates come from, how they are checked, and the page where
// people download Ketrel by hand. `npm run package` writes them beside the application.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { logger } from '../log/logger'
import { valueOf } from './manifest'

export interface UpdateSettings {
  readonly feed: string | undefined // without a slash at its end
  readonly publicKey: string | undefined // Base64 of the raw Ed25519 key
  readonly downloadPage: string
}

export function readUpdateSettings(resourcesFolder: string): UpdateSettings {
  let text = ''
  try {
    text = readFileSync(join(resourcesFolder, 'app-update.yml'), 'utf8')
  } catch (error) {
    logger.warn('[updater] could not read app-update.yml', error)
  }
  const feed = valueOf(text, 'url')
  return {
    feed: feed && /^https?:\/\//.test(feed) ? feed.replace(/(?<!\/)\/+$/, '') : undefined,
    publicKey: valueOf(text, 'publicKey'),
    downloadPage: valueOf(text, 'downloadPage') ?? '',
  }
}

/** Undefined unless a distribution's package manager installed this Ketrel. */
export function readPackageType(resourcesFolder: string): string | undefined {
  try {
    return readFileSync(join(resourcesFolder, 'package-type'), 'utf8').trim() || undefined
  } catch {
    return undefined
  }
}
