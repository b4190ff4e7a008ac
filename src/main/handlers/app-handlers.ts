// Requests about the application itself, its window, and the road between its processes.

import { AppUnsavedState } from '../../shared/connections/app-state'
import { PingRequest } from '../../shared/bridge/ping'
import type { AppContext } from '../app-context'
import { formatSql } from './format-sql'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

/**
 * The window requests act on the window of the sender, while the unsaved state is kept on the main
 * window, whichever page reports it.
 */
export function appHandlers({ shell, mainWindow, session }: AppContext) {
  return {
    'ketrel:app:meta': () => ({
      name: 'ketrel',
      version: shell.facts.appVersion,
      platform: shell.facts.platform,
      shellVersion: shell.facts.shellVersion || 'unknown',
      scriptEngineVersion: shell.facts.runtimeVersion,
    }),
    'ketrel:app:setUnsavedState': (_sender, unsaved) => {
      // Replaces the whole state, and only after validation, so a malformed message leaves the
      // last valid one in place.
      mainWindow.unsavedState = validated(AppUnsavedState, unsaved)
    },

    'ketrel:window:minimize': ({ window }) => window.minimize(),
    'ketrel:window:maximizeToggle': ({ window }) => window.toggleMaximize(),
    'ketrel:window:close': ({ window }) => window.close(),
    'ketrel:window:isMaximized': ({ window }) => window.state === 'maximized',
    'ketrel:window:paste': ({ window }) => window.edit('paste'),

    'ketrel:ping:main': (_sender, ping) => {
      // Answers within this process. Together with the next ping, it shows which part of the road
      // is broken: if only the worker's fails, the page still reaches the main process.
      const { message } = validated(PingRequest, ping)
      return { echo: message, via: 'main', timestamp: Date.now() }
    },
    'ketrel:ping:worker': async (_sender, ping) => {
      const { message } = validated(PingRequest, ping)
      // The echo and the time both come from the worker's reply, which proves that the message
      // made the full round trip.
      const { echo, timestamp } = await session.callWorker({ kind: 'ping', message }, 'ping')
      return { echo, via: 'worker', timestamp }
    },

    'ketrel:sql:format': (_sender, sql) => formatSql(sql, session.retainedSession?.engine),
  } satisfies Handlers
}
