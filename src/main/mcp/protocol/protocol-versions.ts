// Which versions of the Model Context Protocol do we speak?

/** The newest first; a client that asks for another version is offered that one. */
const PROTOCOL_VERSIONS = ['2025-11-25', '2025-06-18', '2025-03-26']

/** The only one with batches, and the one that a request without a version is taken for. */
export const VERSION_WITH_BATCHES = '2025-03-26'

export function isSupportedVersion(version: unknown): version is string {
  return typeof version === 'string' && PROTOCOL_VERSIONS.includes(version)
}

export function negotiateVersion(requested: unknown): string {
  return isSupportedVersion(requested) ? requested : PROTOCOL_VERSIONS[0]!
}
