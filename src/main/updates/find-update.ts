// Is there a newer version, and does it come from the publisher? A feed is a folder on a web server with one
// manifest for each platform and its signature beside it.

import { compareVersions } from '../../shared/updates/compare-versions'
import { parseManifest, type Manifest } from './manifest'
import { networkFailure } from './network-failure'
import { verifyManifestSignature } from './verify-manifest-signature'

const ANSWER_WITHIN_MS = 15_000
const MOST_BYTES = 1024 * 1024 // a manifest has about one thousand

/**
 * A refusal is a result, while a feed that cannot be read is a rejection, so callers can tell the
 * two apart.
 */
export type FoundUpdate =
  | { readonly state: 'none'; readonly version: string } // the newest published version
  | { readonly state: 'refused'; readonly reason: string }
  | { readonly state: 'signed'; readonly manifest: Manifest }

export interface Feed {
  readonly url: string
  readonly publicKey: string | undefined
}

/** Rejects when the feed cannot be read. */
export async function findUpdate(
  feed: Feed,
  manifestName: string,
  runningVersion: string,
): Promise<FoundUpdate> {
  // The current millisecond makes an address that a cache on the way has not stored, for the
  // manifest and its signature alike.
  const noCache = `?noCache=${Date.now()}`
  const address = `${feed.url}/${manifestName}`
  const answer = await read(`${address}${noCache}`)
  if (!answer.ok) throw new Error(`${manifestName} returned HTTP ${answer.status}`)
  const { text } = answer
  // Parsed before the signature is checked, because the version decides whether a signature is
  // needed at all. The manifest itself is returned only after the check.
  const manifest = parseManifest(text)
  if (!manifest) return refused(`${manifestName} is malformed`)
  const { version } = manifest
  // An equal or older version ends here: 3.1.0 running and 3.0.9 in the feed gives `none`, not a
  // downgrade.
  if (compareVersions(version, runningVersion) <= 0) return { state: 'none', version }

  const signature = await read(`${address}.sig${noCache}`)
  // Some file hosts answer 403 for a file that does not exist. Other failures, such as a 500, say
  // nothing about the signature and are thrown below.
  if (signature.status === 404 || signature.status === 403) {
    return refused(`${manifestName} for ${version} has no signature`)
  }
  if (!signature.ok) throw new Error(`${manifestName}.sig returned HTTP ${signature.status}`)
  if (!feed.publicKey) return refused('this build has no key to check updates with')
  if (!verifyManifestSignature(text, signature.text, feed.publicKey)) {
    return refused(`${manifestName} signature is invalid`)
  }
  return { state: 'signed', manifest }
}

function refused(reason: string): FoundUpdate {
  return { state: 'refused', reason }
}

async function read(address: string): Promise<{ ok: boolean; status: number; text: string }> {
  // The signal covers the body too, so an answer that begins and then stalls also ends after 15
  // seconds.
  const signal = AbortSignal.timeout(ANSWER_WITHIN_MS)
  try {
    const answer = await fetch(address, { headers: { 'cache-control': 'no-cache' }, signal })
    const chunks: Uint8Array[] = []
    let size = 0
    for await (const chunk of (answer.body ?? []) as AsyncIterable<Uint8Array>) {
      size += chunk.length
      // Counts what arrives and not what the headers declare, so the limit also holds for an
      // answer without a length.
      if (size > MOST_BYTES) throw new Error('the update server sent more than a manifest')
      chunks.push(chunk)
    }
    return { ok: answer.ok, status: answer.status, text: Buffer.concat(chunks).toString() }
  } catch (error) {
    throw networkFailure(error)
  }
}
