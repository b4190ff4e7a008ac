import { lazy, type ComponentType } from 'react'

/**
 * A screen whose module is fetched when it is first shown: `lazyNamed(() => import('./er-diagram-view'),
 * 'ErDiagramView')`. Show it inside a `Suspense`.
 */
export function lazyNamed<Name extends string, Props>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
) {
  return lazy(async () => ({ default: (await load())[name] }))
}
