// The footer's menu "More": tools that only some results have a use for, in order.

import type { ComponentType } from 'react'
import { lazyDialog } from '../ui/lazy-named'
import { isSpatial } from './map/map-geometry'
import type { DialogProps, ToolProps } from './tool-props'
import { isVectorColumn } from './vectors/nearest-sql'

export interface MoreFacts {
  readonly canWrite: boolean
  readonly isPostgres: boolean
}

export interface MoreEntry {
  readonly label: string
  readonly isOffered: (props: ToolProps & MoreFacts) => boolean
  readonly Dialog: ComponentType<DialogProps> // wrapped in `lazyDialog`
}

export const moreEntries: readonly MoreEntry[] = [
  {
    label: 'Map preview (PostGIS)',
    isOffered: ({ result }) => result.columns.some(isSpatial),
    Dialog: lazyDialog(() => import('./map/post-gis-dialog'), 'PostGisDialog'),
  },
  {
    label: 'Find similar (pgvector)',
    isOffered: ({ result, isPostgres }) => isPostgres && result.columns.some(isVectorColumn),
    Dialog: lazyDialog(() => import('./vectors/pg-vector-dialog'), 'PgVectorDialog'),
  },
  {
    label: 'Generate mock rows…',
    isOffered: ({ canWrite }) => canWrite,
    Dialog: lazyDialog(() => import('../structure/mock-data/mock-data-dialog'), 'MockDataDialog'),
  },
]
