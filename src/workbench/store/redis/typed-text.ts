// What the user has typed into the one field of a Redis tab: commands that were not sent yet, a pattern, a filter. It
// belongs to the tab, so that it is still there after a look elsewhere and after a restart.

import { patchTabById } from '../tabs/patch-tab'
import { useSession } from '../use-session'

export function typedText(tabId: string, { tabs } = useSession.getState()): string {
  return tabs.find(({ id }) => id === tabId)?.redisTyped ?? ''
}

export function useTypedText(tabId: string): string {
  return useSession((session) => typedText(tabId, session))
}

export function setTypedText(tabId: string, redisTyped: string): void {
  patchTabById(useSession.setState, tabId, { redisTyped })
}
