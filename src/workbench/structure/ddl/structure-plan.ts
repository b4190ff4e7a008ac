// Changes of a structure in the order in which they run: most of them together or not at all, and after
// these the indexes that refuse to be built in a transaction.

import { changeStatements, type StructureChange } from './structure-change'

export interface StructurePlan {
  readonly transactional: readonly string[]
  readonly concurrent: readonly string[]
}

export function buildAlterPlan(
  schema: string,
  table: string,
  changes: readonly StructureChange[],
): StructurePlan {
  const statements = (concurrent: boolean) =>
    changes
      .filter((change) => isConcurrent(change) === concurrent)
      .flatMap((change) => changeStatements(schema, table, change))
  return { transactional: statements(false), concurrent: statements(true) }
}

/** Returns the plan as one text, for the user and for the checks that read SQL before it runs. */
export function formatPlan({ transactional, concurrent }: StructurePlan): string {
  const block = (...lines: string[]) => lines.join('\n')
  const ended = (statements: readonly string[]) => statements.map((statement) => `${statement};`)
  const blocks = [
    ...(transactional.length > 0 ? [block('BEGIN;', ...ended(transactional), 'COMMIT;')] : []),
    ...(concurrent.length > 0
      ? [block('-- Runs outside the transaction, one statement at a time:', ...ended(concurrent))]
      : []),
  ]
  return blocks.join('\n\n')
}

function isConcurrent(change: StructureChange): boolean {
  if (change.kind === 'addIndex') return change.index.concurrently === true
  return change.kind === 'dropIndex' && change.concurrently === true
}
