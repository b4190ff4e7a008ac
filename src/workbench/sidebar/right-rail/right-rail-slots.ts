// The panels of other subjects, filled when their modules load. What has no entry here is not offered.

import type { ComponentType } from 'react'
import { DetailsPanel } from '../details/details-panel'

export interface RightRailSlots {
  /** The row under the cursor. The rail opens with it. */
  DetailsPanel?: ComponentType
  /** The assistant. Wrap it in `lazyNamed`. */
  AiPanel?: ComponentType
}

export const rightRailSlots: RightRailSlots = { DetailsPanel }
