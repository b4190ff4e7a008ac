// What other subjects add to the plan dialog. An empty place draws nothing.

import type { ComponentType } from 'react'

export interface PlanAiProps {
  readonly sql: string // as written, with its query variables
  readonly payload: unknown // the plan, as the engine gave it
  readonly analyzed: boolean
  readonly closeDialog: () => void
}

export interface PlanSlots {
  /** Explains the plan in words, behind the button "Explain with AI". */
  readonly ExplainPlanAi?: ComponentType<PlanAiProps>
}

export const planSlots: PlanSlots = {}
