/** Where a server is, as far as an audience may know. */
export function hostLabel(presenting: boolean, host: string, port?: number): string {
  if (presenting) return '•••'
  return port ? `${host}:${port}` : host
}
