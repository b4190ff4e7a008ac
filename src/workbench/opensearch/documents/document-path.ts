/** Where the cluster keeps a document. Fails for the ids "." and "..", which would lead somewhere else. */
export function documentPath(index: string, id: string, endpoint = '_doc'): string {
  if (id === '.' || id === '..') {
    throw new Error(
      `A document with the id "${id}" has no address of its own. Use a query instead.`,
    )
  }
  return `/${encodeURIComponent(index)}/${endpoint}/${encodeURIComponent(id)}`
}
