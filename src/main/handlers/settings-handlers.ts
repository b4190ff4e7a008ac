// The settings as the page sees and changes them, and what has to hear of a change at once.

import { isSqlEngine } from '../../shared/engines/engine-caps'
import type { AppContext } from '../app-context'
import { logger } from '../log/logger'
import type { Handlers } from './register-handlers'

export function settingsHandlers({ settings, vault, session, mainWindow, mcp }: AppContext) {
  return {
    'ketrel:settings:get': () => settings.getPublicSettings(),
    'ketrel:settings:set': (_sender, patch) => {
      const before = settings.read()
      const changed = settings.applySettingsPatch(patch)
      if (changed.theme !== before.theme) mainWindow.applyTheme(changed.theme)
      if (changed.queryTimeoutMs !== before.queryTimeoutMs) applyTimeout(changed.queryTimeoutMs)
      const { mcpEnabled, mcpPort } = before
      if (changed.mcpEnabled !== mcpEnabled || changed.mcpPort !== mcpPort) void mcp.reapply()
      mcp.recheck()
      return changed
    },
    'ketrel:settings:clearApiKey': () => {
      vault.clearApiKeys()
      return settings.getPublicSettings()
    },
  } satisfies Handlers

  /** Applies the time limit to the open session. Nobody waits for it: the next connect takes the new value anyway. */
  function applyTimeout(timeoutMs: number): void {
    if (!isSqlEngine(session.retainedSession?.engine)) return
    const request = { kind: 'setStatementTimeout', timeoutMs } as const
    session.callWorker(request, 'statementTimeoutSet').catch((error: unknown) => {
      logger.error('[ketrel] failed to apply statement_timeout:', error)
    })
  }
}
