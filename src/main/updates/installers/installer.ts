// What replaces one kind of installation by a newer version. The updater downloads, checks and shuts Ketrel
// down; an installer only puts the new version in the old one's place.

import { spawn } from 'node:child_process'
import type { ManifestFile } from '../manifest'

export interface Installer {
  /** The file of a release that fits this installation, if the release has one. */
  choose(files: readonly ManifestFile[], version: string): ManifestFile | undefined
  /** After the download, while Ketrel runs: whatever can fail should fail here. */
  prepare?(file: string, version: string): Promise<void>
  /** Why this installation can no longer be replaced, asked right before the restart. */
  refusal?(): string | undefined
  /** Whether an update may also be installed when the user only quits. */
  readonly worksWithoutReopening: boolean
  /** The last thing that Ketrel does. If it rejects, the old version is still in its place. */
  install(file: string, how: { reopen: boolean }): Promise<void>
}

export type StartProgram = (program: string, args: string[]) => Promise<void>

/** Goes on after Ketrel has ended. Rejects when the program cannot be started. */
export const startProgram: StartProgram = (program, args) =>
  new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })
