// The databases of the connected server, and which of them the connection is to.

import { useEffect, useState } from 'react'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { ipc } from '../../base/ipc'

export interface ServerDatabases {
  readonly names: readonly string[]
  readonly connected: string // empty until it is known
}

// Also says which database is open when the connection names none.
const DATABASES = `SELECT datname, datname = current_database() FROM pg_database
WHERE NOT datistemplate AND datallowconn ORDER BY 1`

/** Reads the databases when it is mounted, and when the connection names another one. */
export function useDatabases(config: ConnectionConfig | null): ServerDatabases {
  const named = config?.database ?? ''
  const [databases, setDatabases] = useState<ServerDatabases>({ names: [], connected: named })
  useEffect(() => {
    let isShown = true
    ipc.query.sideband(DATABASES, undefined, { timeoutMs: 5_000 }).then(
      ({ rows }) => {
        const connected = rows.find(([, isConnected]) => isConnected === true)?.[0]
        const names = rows.map(([name]) => String(name))
        if (isShown) setDatabases({ names, connected: connected ? String(connected) : named })
      },
      () => {}, // the connected one can still be chosen
    )
    return () => void (isShown = false)
  }, [named])
  return databases
}
