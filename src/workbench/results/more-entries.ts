// The footer's menu "More": tools that only some results have a use for, in order.

import type { ComponentType } from 'react'
import { lazyNamed } from '../ui/lazy-named'
import type { DialogProps, ToolProps } from './tool-props'

export interface MoreEntry {
  readonly label: string
  readonly isOffered: (props: ToolProps & { readonly canWrite: boolean }) => boolean
  readonly Dialog: ComponentType<DialogProps> // wrapped in `lazyNamed`
}

export const moreEntries: readonly MoreEntry[] = [
  {
    label: 'Generate mock rows…',
    isOffered: ({ canWrite }) => canWrite,
    Dialog: lazyNamed(() => import('../structure/mock-data/mock-data-dialog'), 'MockDataDialog'),
  },
]
