// Opening and closing the session, and the connections it is opened from.

import { ConnectionConfig, type ConnectResult } from '../../shared/connections/connection-config'
import { IntrospectOpts } from '../../shared/schema/schema-info'
import type { AppContext } from '../app-context'
import type { Connected } from '../session/database-session'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

export function connectionHandlers({ session }: AppContext) {
  return {
    'ketrel:conn:connect': (_sender, sent) =>
      session.serializeSessionChange(async () => {
        const config = validated(ConnectionConfig, sent)
        return connectResult(await session.establishSession(config))
      }),
    'ketrel:conn:disconnect': () => session.serializeSessionChange(() => session.disconnect()),
    'ketrel:conn:introspect': async (_sender, opts) => {
      const request = {
        kind: 'introspect',
        opts: validated(IntrospectOpts.optional(), opts),
      } as const
      const { info } = await session.callWorker(request, 'schemaInfo')
      return info
    },
  } satisfies Handlers
}

function connectResult({ serverVersion, engine, connectionGen }: Connected): ConnectResult {
  return { serverVersion, engine, connectionGen }
}
