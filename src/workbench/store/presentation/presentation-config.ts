// How the values of the open connection are masked while others may be looking.

import { useShallow } from 'zustand/react/shallow'
import { EMPTY_MASK_RULES } from '../../../shared/masking/mask-rules'
import type { MaskRule, MaskStyle } from '../../../shared/settings/settings-shape'
import type { Session } from '../session/session'
import { useSession } from '../use-session'

export interface PresentationConfig {
  readonly active: boolean
  readonly style: MaskStyle
  readonly rules: MaskRule
  readonly connectionId: string | undefined
}

/**
 * configOf builds a new object each time. The shallow comparison keeps the old one while its four
 * fields are the same; without it, every call would look like a change.
 */
export function usePresentation(): PresentationConfig {
  return useSession(useShallow(configOf))
}

/**
 * For code outside a component: a reading of this moment, which does not follow later changes.
 */
export function presentationConfig(): PresentationConfig {
  return configOf(useSession.getState())
}

function configOf({ settings, activeConfig }: Session): PresentationConfig {
  const connectionId = activeConfig?.id
  return {
    active: settings.presentationMode,
    style: settings.maskStyle,
    rules: settings.maskRules[connectionId ?? ''] ?? EMPTY_MASK_RULES,
    connectionId,
  }
}
