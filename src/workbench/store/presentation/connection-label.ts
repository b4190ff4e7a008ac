// The name of a connection as far as an audience may know it. A name that we suggested ends with the server,
// "shop on db.example.com", or is the server's.

import { useSession } from '../use-session'
import { usePresenting } from './use-presenting'

/** The host is unknown for a name that was only recorded, such as in the audit log. */
interface NamedConnection {
  readonly name: string
  readonly host?: string
}

export function connectionLabel(presenting: boolean, { name, host }: NamedConnection): string {
  if (presenting && name === host && ADDRESS.test(name)) return '•••'
  const server = presenting ? name.lastIndexOf(' on ') + 4 : 3
  if (server === 3) return name
  const [before, after] = [name.slice(0, server), name.slice(server)]
  if (host && after.startsWith(host)) return `${before}•••${after.slice(host.length)}`
  return before + after.replace(ADDRESS, '•••')
}

export function useConnectionLabel(): (connection: NamedConnection) => string {
  const presenting = usePresenting()
  return (connection) => connectionLabel(presenting, connection)
}

/** The label of the open connection. */
export function useActiveConnectionLabel(): string | undefined {
  return useSession(({ activeConfig, settings }) =>
    activeConfig ? connectionLabel(settings.presentationMode, activeConfig) : undefined,
  )
}

const ADDRESS = /^(localhost\b|\S*[.:]\S*)/
