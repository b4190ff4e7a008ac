// Where in a document is a field? The same path may be written as one key with dots, as objects in each
// other, or as a mixture, and lists may stand anywhere on the way.

import type { OsHit } from '../../../shared/opensearch/records'
import { isRecord } from '../../../shared/is-record'
import { isGeoObject } from './display-value'

export type DocumentSource = Readonly<Record<string, unknown>>

/** Returns the document of a hit; empty for a hit that came without one. */
export function sourceOf({ source }: Pick<OsHit, 'source'>): DocumentSource {
  return isRecord(source) ? source : {}
}

/** The value at a dotted path, or those of all items of a list; undefined where there is none. */
export function getPath(value: unknown, path: string): unknown {
  if (!isRecord(value)) return undefined
  if (Object.hasOwn(value, path)) return value[path]
  for (let dot = path.lastIndexOf('.'); dot > 0; dot = path.lastIndexOf('.', dot - 1)) {
    const head = path.slice(0, dot)
    if (!Object.hasOwn(value, head)) continue
    const inner = value[head]
    const rest = path.slice(dot + 1)
    if (!Array.isArray(inner)) return getPath(inner, rest)
    const found = inner.map((item) => getPath(item, rest)).filter((item) => item !== undefined)
    return found.length > 0 ? found : undefined
  }
  return undefined
}

/** Every value by its dotted key. Lists, places and empty objects are values. */
export function flattenSource(
  source: DocumentSource,
  parent = '',
  values = new Map<string, unknown>(),
): ReadonlyMap<string, unknown> {
  for (const [name, value] of Object.entries(source)) {
    const isBranch = isRecord(value) && !isGeoObject(value) && Object.keys(value).length > 0
    if (isBranch) flattenSource(value, `${parent}${name}.`, values)
    else values.set(parent + name, value)
  }
  return values
}
