// Downloads a file of a release, reports the progress, and gives up on a server that falls silent
// or sends more than was signed.

import { randomBytes } from 'node:crypto'
import { mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { networkFailure } from './network-failure'

const SILENCE_MS = 60_000
const PROGRESS_EVERY_MS = 250
const MOST_BYTES = 600 * 1024 * 1024 // when the manifest names no size

export interface DownloadProgress {
  readonly percent: number
  readonly bytesPerSecond: number
  readonly transferred: number
  readonly total: number // 0 when unknown
}

export interface DownloadOptions {
  readonly size: number | undefined
  readonly onProgress: (progress: DownloadProgress) => void
  readonly silenceMs?: number
}

/** Downloads the file. After a failure nothing of it is left on the disk. */
export async function downloadFile(
  address: string,
  destination: string,
  { size, onProgress, silenceMs = SILENCE_MS }: DownloadOptions,
): Promise<void> {
  const limit = size || MOST_BYTES
  const tooLarge = () => new Error('the download is larger than the signed size')
  const stalled = new AbortController()
  const silence = setTimeout(() => stalled.abort(), silenceMs)
  const partial = `${destination}.${randomBytes(4).toString('hex')}.part`
  try {
    const answer = await fetch(address, { signal: stalled.signal })
    if (!answer.ok || !answer.body) throw new Error(`download failed (HTTP ${answer.status})`)
    const declared = Number(answer.headers.get('content-length'))
    if (declared > limit) throw tooLarge()
    const total = size || declared
    const startedAt = Date.now()
    let toldAt = 0
    let transferred = 0

    await mkdir(dirname(destination), { recursive: true, mode: 0o700 })
    const file = await open(partial, 'w', 0o600)
    try {
      for await (const chunk of answer.body as unknown as AsyncIterable<Uint8Array>) {
        silence.refresh()
        transferred += chunk.length
        if (transferred > limit) throw tooLarge()
        await file.writeFile(chunk) // goes on where the last one ended
        if (Date.now() - toldAt < PROGRESS_EVERY_MS) continue
        toldAt = Date.now()
        const seconds = Math.max(toldAt - startedAt, 1) / 1000
        const percent = total ? Math.min(100, (transferred / total) * 100) : 0
        onProgress({ percent, bytesPerSecond: transferred / seconds, transferred, total })
      }
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(partial, destination)
  } catch (error) {
    await rm(partial, { force: true })
    if (stalled.signal.aborted) {
      throw new Error('the download stalled (no data for a minute)', { cause: error })
    }
    throw networkFailure(error)
  } finally {
    clearTimeout(silence)
  }
}
