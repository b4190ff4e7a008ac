// The page's unsaved work: what it writes down for a crash, and what it takes back after one.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { TabCopy } from '../../shared/recovery/tab-copy'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

export function recoveryHandlers({
  recovery,
  tabCopies,
  shell,
}: Pick<AppContext, 'recovery' | 'tabCopies' | 'shell'>) {
  const logFile = () => join(shell.facts.dataFolder, 'logs', 'main.log')
  return {
    'ketrel:recovery:flush': (_sender, journal) => recovery.save(journal, { durable: true }),
    'ketrel:recovery:launchInfo': () => recovery.launchInfo({ hasLog: existsSync(logFile()) }),
    'ketrel:recovery:resolve': (_sender, sent, keepAsRestored) => {
      // Without an id all work is removed, so an invalid id must not pass for a missing one.
      const connectionId = validated(z.string().optional(), sent)
      if (connectionId !== undefined && keepAsRestored) recovery.resolveOnceWritten(connectionId)
      else recovery.resolve(connectionId)
    },
    'ketrel:recovery:showLog': () => shell.system.showInFolder(logFile()),
    'ketrel:recovery:keepTabs': (_sender, copy) => tabCopies.keep(validated(TabCopy, copy)),
    'ketrel:recovery:keptTabs': () => tabCopies.readAll(),
  } satisfies Handlers
}

/** Takes the journals that the page sends. They are never answered, so that typing waits for nothing. */
export function acceptJournals({
  shell,
  mainWindow,
  recovery,
}: Pick<AppContext, 'shell' | 'mainWindow' | 'recovery'>): void {
  shell.requests.on('ketrel:recovery:save', ({ window }, journal, durable) => {
    if (window === mainWindow.current) void recovery.save(journal, { durable: durable === true })
  })
}
