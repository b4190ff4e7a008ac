// Where does the user get a new version that this installation cannot install itself? The file that fits the
// machine, or else the download page.

import type { ManifestFile } from './manifest'

export interface ManualDownload {
  readonly platform: string
  readonly processor: string
  readonly feed: string
  readonly downloadPage: string
}

export function manualDownloadUrl(
  files: readonly ManifestFile[],
  { platform, processor, feed, downloadPage }: ManualDownload,
): string {
  const ending = { darwin: `-${processor}.dmg`, linux: '.deb' }[platform]
  const file = ending && files.find(({ url }) => isPlainFileName(url) && url.endsWith(ending))
  return file ? `${feed}/${file.url}` : downloadPage
}

/** Whether the address is only a file's name, without a folder or another server in it. */
export function isPlainFileName(url: string): boolean {
  return /^\w[\w.-]*$/.test(url)
}
