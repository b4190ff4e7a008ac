// Which columns of a table take JSON, and which whole numbers only? What a JSON file holds for them is
// written in another way than for the rest: a JSON text "123" keeps its quotes, and 1.0 is handed over as 1.

import type { JsonCellKind } from '../../../shared/imports/json-objects'
import type { TargetKinds } from '../../imports/read-rows'

export function jsonCellKinds(types: ReadonlyMap<string, string>): TargetKinds['json'] {
  return new Map(
    [...types].flatMap(([name, type]) => {
      const kind = KINDS[type]
      return kind ? [[name, kind]] : []
    }),
  )
}

const KINDS: Readonly<Record<string, JsonCellKind>> = {
  json: 'json',
  jsonb: 'json',
  smallint: 'integer',
  integer: 'integer',
  bigint: 'integer',
}
