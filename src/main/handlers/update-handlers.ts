// What the page asks about updates: where they stand, and whether to look for or install one.

import { z } from 'zod'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'

const ConnectionId = z.object({ connectionId: z.string().max(4_095) })

export function updateHandlers({ updater }: Pick<AppContext, 'updater'>) {
  return {
    'ketrel:update:status': () => updater.status,
    'ketrel:update:check': () => updater.check(),
    'ketrel:update:install': () => updater.install(),
    'ketrel:update:launchInfo': () => updater.takeLaunchInfo(),
    'ketrel:update:prepared': (_sender, sent) => {
      updater.pagePrepared(ConnectionId.safeParse(sent).data?.connectionId ?? null)
    },
  } satisfies Handlers
}
