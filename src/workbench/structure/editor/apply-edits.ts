// Makes the staged edits of a table. What has taken effect is staged no longer, even when a later step failed:
// made twice, a conversion such as `price * 100` would spoil the data.

import { NO_EDITS, type StructureEdits } from '../../store/structure/structure-edits'
import { reloadTableTab } from '../../store/tables/load-table-tab'
import { useSession } from '../../store/use-session'
import { applyStructurePlan } from '../apply-structure-plan'
import type { StructurePlan } from '../ddl/structure-plan'
import { followColumns, type ColumnChanges } from '../follow-columns'
import { readStructure, type LoadedStructure } from '../read-structure'
import { showFailure, stageEdits } from './stage-edits'
import { patchStructureTab, structureTab, type ShownTable } from './structure-tabs'

export async function applyEdits(table: ShownTable, plan: StructurePlan): Promise<void> {
  const { id, schema, name } = table
  const { loaded: before, connection = null, apply } = structureTab(id)
  if (apply?.state === 'running') return
  patchStructureTab(id, { apply: { state: 'running' } })
  const outcome = await applyStructurePlan(plan, {
    summary: `alter table ${schema}.${name}`,
    connection,
    sender: id,
  })

  switch (outcome.state) {
    case 'declined':
      patchStructureTab(id, { apply: undefined })
      return
    case 'done':
      await showChanged(table, () => NO_EDITS)
      patchStructureTab(id, { apply: undefined })
      return
    case 'failed': {
      const { message, statement, executed } = outcome
      const builtIndexes = executed - plan.transactional.length
      if (executed > 0) await showChanged(table, (edits) => indexesLeft(edits, builtIndexes))
      showFailure(id, { state: 'failed', message, statement })
      return
    }
    case 'unknown': {
      await showChanged(table, (edits, now) =>
        hasChanged(before, now) ? indexesLeft(edits, 0) : edits,
      )
      showFailure(id, { state: 'failed', message: outcome.message })
    }
  }
}

/** The new structure and what is left of the edits appear together. */
async function showChanged(
  { id, schema, name }: ShownTable,
  left: (edits: StructureEdits, now: LoadedStructure) => StructureEdits,
): Promise<void> {
  const loaded = await readStructure(schema, name)
  const newestRead = structureTab(id).newestRead + 1 // an older answer may still be on its way
  patchStructureTab(id, { loaded, newestRead, isReading: false })
  const edits = useSession.getState().tabs.find((tab) => tab.id === id)?.structureEdits ?? NO_EDITS
  const rest = left(edits, loaded)
  if (rest !== edits) followColumns(schema, name, columnChanges(edits))
  stageEdits(id, () => rest)
  void reloadTableTab(useSession.setState, useSession.getState, id) // its rows have other columns now
}

function columnChanges({ columnEdits, droppedColumns }: StructureEdits): ColumnChanges {
  const renamed = [...columnEdits].flatMap(([from, { name }]) =>
    name === undefined ? [] : [[from, name] as const],
  )
  return { renamed: new Map(renamed), dropped: droppedColumns }
}

/** All else ran before the indexes that are built outside the transaction, one after the other. */
function indexesLeft({ addedIndexes }: StructureEdits, built: number): StructureEdits {
  const concurrent = addedIndexes.filter(({ concurrently }) => concurrently)
  return { ...NO_EDITS, addedIndexes: concurrent.slice(built) }
}

/** The transaction changes the structure or, undone, leaves it as it was. */
function hasChanged(before: LoadedStructure | undefined, now: LoadedStructure): boolean {
  return now.state === 'loaded' && JSON.stringify(before) !== JSON.stringify(now)
}
