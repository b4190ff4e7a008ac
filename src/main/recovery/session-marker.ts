// Did the last run end as it should? A file stands in the data folder from the start of a run to its clean
// end; one that is there already tells of a crash.

import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { writeFileAtomic } from '../files/write-file-atomic'

const SessionMarker = z.object({
  v: z.literal(1),
  pid: z.int(),
  startedAt: z.number(),
  version: z.string().max(64),
})
type SessionMarker = z.infer<typeof SessionMarker>

export type PreviousExit =
  | { readonly kind: 'clean' }
  | { readonly kind: 'update' } // it made room for an installer
  | {
      readonly kind: 'unclean'
      readonly startedAt: number | null
      readonly version: string | null
    }

export function judgePreviousExit(
  dataFolder: string,
  { updateRestart }: { updateRestart: boolean },
): PreviousExit {
  const text = readMarker(dataFolder)
  if (text === undefined) return { kind: 'clean' }
  if (updateRestart) return { kind: 'update' }
  const { startedAt = null, version = null } = parseMarker(text) ?? {}
  return { kind: 'unclean', startedAt, version }
}

export function writeMarker(dataFolder: string, marker: Omit<SessionMarker, 'v'>): void {
  writeFileAtomic(markerFile(dataFolder), JSON.stringify({ v: 1, ...marker }))
}

export function removeMarker(dataFolder: string): void {
  rmSync(markerFile(dataFolder), { force: true })
}

function readMarker(dataFolder: string): string | undefined {
  try {
    return readFileSync(markerFile(dataFolder), 'utf8')
  } catch {
    return undefined
  }
}

function parseMarker(text: string): SessionMarker | undefined {
  try {
    return SessionMarker.parse(JSON.parse(text))
  } catch {
    return undefined
  }
}

function markerFile(dataFolder: string): string {
  return join(dataFolder, 'session-marker.json')
}
