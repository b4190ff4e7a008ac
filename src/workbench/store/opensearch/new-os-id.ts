let count = 0

/** Unique in this window; as a request id it also names the request to the cluster. */
export function newOsId(prefix = 'os'): string {
  return `${prefix}-${Date.now().toString(36)}-${++count}`
}
