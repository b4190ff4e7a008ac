// Does a request delete something that cannot be brought back? The user is asked before each, on every connection.

const DESTRUCTIVE_ENDPOINT =
  /\/_(?:delete_by_query|close|shrink|split|forcemerge|update_by_query|reindex|restore)(?!\w)/

export function isDestructiveRequest(method: string, path: string): boolean {
  const [pathname = ''] = path.split('?', 1)
  return method.toUpperCase() === 'DELETE' || DESTRUCTIVE_ENDPOINT.test(`/${pathname}`)
}
