// The values that the user gives to the variables of a tab's text.

import type { SavedVariableValue } from '../../shared/settings/variable-values'
import { patchTabById } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'

const REVIEWED = { varsReviewed: true, varsAttention: null }

export function setQueryVar(tabId: string, name: string, value: SavedVariableValue): void {
  const tab = useSession.getState().tabs.find(({ id }) => id === tabId)
  const queryVars = { ...tab?.queryVars, [name]: value }
  const typedVars = [...new Set([...(tab?.typedVars ?? []), name])]
  patchTabById(useSession.setState, tabId, { queryVars, typedVars, ...REVIEWED })
}

export function markVarsReviewed(tabId: string): void {
  patchTabById(useSession.setState, tabId, REVIEWED)
}

export function setVarsBarOpen(tabId: string, varsBarOpen: boolean): void {
  patchTabById(useSession.setState, tabId, { varsBarOpen, varsAskedFor: undefined })
}
