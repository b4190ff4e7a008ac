// The note that a process leaves behind when it ends so that an update can be installed. The next start
// tells by it that the old process may need a moment longer to go, and whether the update took effect.

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { compareVersions } from '../../shared/updates/compare-versions'
import { writeFileAtomic } from '../files/write-file-atomic'

const RESTART_MARKER_FILE = 'update-restart.json'
const INSTALL_HANDOVER_MS = 120_000
const RESUME_WITHIN_MS = 30 * 60_000

const optionalText = z.string().min(1).max(4_095).nullable().catch(null)

const RestartMarker = z.object({
  v: z.literal(1),
  platform: z.string(),
  fromVersion: z.string(),
  expectedVersion: z.string(),
  at: z.number(),
  connectionId: optionalText,
  workspaceRoot: optionalText,
  logPath: optionalText,
})
export type RestartMarker = z.infer<typeof RestartMarker>

export function writeRestartMarker(dataFolder: string, marker: RestartMarker): void {
  writeFileAtomic(join(dataFolder, RESTART_MARKER_FILE), JSON.stringify(marker))
}

export function clearRestartMarker(dataFolder: string): void {
  rmSync(join(dataFolder, RESTART_MARKER_FILE), { force: true })
}

/** Null also when the file cannot be read as a marker. */
export function readRestartMarker(dataFolder: string): RestartMarker | null {
  const file = join(dataFolder, RESTART_MARKER_FILE)
  if (!existsSync(file)) return null
  try {
    return RestartMarker.parse(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return null
  }
}

export function installHandoverPending(dataFolder: string, now: number): boolean {
  const marker = readRestartMarker(dataFolder)
  return marker !== null && now >= marker.at && now - marker.at < INSTALL_HANDOVER_MS
}

/** Whether the last run ended for an update, so that this one goes on where it stopped. */
export function continuesAfterUpdate(dataFolder: string, now: number): boolean {
  return restartOutcome(readRestartMarker(dataFolder), '', now) !== 'none'
}

/** `none` when there was no restart for an update, or when it was too long ago to matter. */
export function restartOutcome(
  marker: RestartMarker | null,
  runningVersion: string,
  now: number,
): 'none' | 'updated' | 'failed' {
  if (!marker || now < marker.at || now - marker.at > RESUME_WITHIN_MS) return 'none'
  return compareVersions(runningVersion, marker.expectedVersion) >= 0 ? 'updated' : 'failed'
}
