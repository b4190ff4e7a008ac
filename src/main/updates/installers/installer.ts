// What replaces one kind of installation by a newer version. The updater downloads, checks and shuts Ketrel
// down; an installer only puts the new version in the old one's place.

import type { ManifestFile } from '../manifest'

export interface Installer {
  /** The file of a release that fits this installation, if the release has one. */
  choose(files: readonly ManifestFile[], version: string): ManifestFile | undefined
  /** After the download, while Ketrel runs: whatever can fail should fail here. */
  prepare?(file: string, version: string): Promise<void>
  /** Why this installation can no longer be replaced, asked right before the restart. */
  refusal?(): string | undefined
  /** At every start: removes what an earlier update left. */
  tidy?(): Promise<void>
  /** Whether an update may also be installed when the user only quits. */
  readonly worksWithoutReopening: boolean
  /** The last thing that Ketrel does. If it rejects, the old version is still in its place. */
  install(file: string, how: { reopen: boolean }): Promise<void>
}
