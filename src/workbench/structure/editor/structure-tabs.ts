// What the structure view of each tab shows besides its staged edits. Kept outside the view, since an apply
// goes on while the tab shows its rows.

import { useEffect } from 'react'
import { create } from 'zustand'
import type { OpenedConnection } from '../../store/session/connection'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import type { UnknownOutcome } from '../apply-structure-plan'
import type { StructurePlan } from '../ddl/structure-plan'
import { readStructure, type LoadedStructure } from '../read-structure'

export interface StructureTab {
  readonly loaded?: LoadedStructure // what was read last
  readonly connection?: OpenedConnection | null // the connection from which it was read
  readonly newestRead: number
  readonly isReading: boolean
  readonly apply?: ApplyState | undefined
}

export type ApplyState =
  | { readonly state: 'running' }
  | { readonly state: 'failed'; readonly message: string; readonly statement?: string | undefined }
  | UndecidedApply

/** A change that may have taken effect. Until the server has said whether it did, nothing is applied again. */
export interface UndecidedApply {
  readonly state: 'undecided'
  readonly outcome: UnknownOutcome
  readonly plan: StructurePlan
  readonly before: LoadedStructure | undefined
}

export interface ShownTable {
  readonly id: string // of its tab
  readonly schema: string
  readonly name: string
}

const NOTHING: StructureTab = { newestRead: 0, isReading: false }
const useTabs = create<{ readonly byId: ReadonlyMap<string, StructureTab> }>()(() => ({
  byId: new Map(),
}))

export function structureTab(id: string): StructureTab {
  return useTabs.getState().byId.get(id) ?? NOTHING
}

export function patchStructureTab(id: string, patch: Partial<StructureTab>): void {
  const { tabs } = useSession.getState()
  const open = [...useTabs.getState().byId].filter(([id]) => tabs.some((tab) => tab.id === id))
  useTabs.setState({ byId: new Map(open).set(id, { ...structureTab(id), ...patch }) })
}

/** Reads the structure whenever the view opens and the tab is refreshed. */
export function useStructureTab({ id, schema, name }: ShownTable): StructureTab {
  const refreshedAt = useActiveTabSelect((tab) => tab?.runStartedAt)
  useEffect(() => void loadStructure({ id, schema, name }), [id, schema, name, refreshedAt])
  return useTabs(({ byId }) => byId.get(id)) ?? NOTHING
}

export async function loadStructure({ id, schema, name }: ShownTable): Promise<void> {
  const newestRead = structureTab(id).newestRead + 1
  const connection = useSession.getState().activeConfig
  patchStructureTab(id, { newestRead, isReading: true })
  const loaded = await readStructure(schema, name)
  if (structureTab(id).newestRead !== newestRead) return
  patchStructureTab(id, { loaded, connection, isReading: false })
}
