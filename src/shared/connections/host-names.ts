// Which servers does a host field name? It may list several, each as a whole address.

/** Returns the bare names, without scheme, login, port and path. */
export function hostNames(field: string): string[] {
  const [, scheme = '', rest = ''] = /^\s*([a-z][a-z0-9+.-]*:\/\/)?([^/]*)/i.exec(field) ?? []
  return rest.split(',').map((part) => bareHost(scheme + part))
}

function bareHost(address: string): string {
  const host = address
    .trim()
    .replace(/^[a-z][a-z0-9+.-]*:\/\//i, '')
    .replace(/^[^/@]*@/, '')
  const bracketed = /^\[([^\]]*)/.exec(host)
  if (bracketed) return bracketed[1]!
  if (/^[\da-f]*:[\da-f]*:[\da-f:.]*$/i.test(host)) return host // IPv6, whose colons begin no port
  return /^[^/:?#]*/.exec(host)?.[0] ?? ''
}
