// Which texts may an error quote to a model, or to an outside AI client? What it wrote itself, and the names of a
// schema that it may know.

import { namesOfSchema } from '../../shared/schema/names-of-schema'
import type { SchemaInfo } from '../../shared/schema/schema-info'

/** `args` are those of the call that failed. */
export function releasedTexts(
  args: Record<string, unknown>,
  schema?: SchemaInfo | null | undefined,
): string[] {
  const written = Object.values(args)
    .flat()
    .map((arg) => (typeof arg === 'string' ? arg : (JSON.stringify(arg) ?? '')))
  return [...written, namesOfSchema(schema)]
}
