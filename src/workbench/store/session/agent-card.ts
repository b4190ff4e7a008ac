// One thing that the assistant, or an outside AI client, proposes to do, as a card in the chat. It waits
// until the user has decided, and then shows what became of it.

import type { AgentActionName } from '../../../shared/ai/agent-actions'
import type { AgentAction } from '../../../shared/ai/normalize-action'
import type { TableSort, TableFilter, WorkbenchTab } from './workbench-tab'

/** All names are columns of the table. What is absent stays as it is. */
export interface TableView {
  readonly columns?: readonly string[] | null | undefined
  readonly sort?: readonly TableSort[] | undefined
  readonly filters?: readonly Omit<TableFilter, 'id' | 'enabled'>[] | undefined
  readonly limit?: number | null | undefined
}

export type TableViewSnapshot = Pick<
  WorkbenchTab,
  'hiddenColumns' | 'agentHiddenColumns' | 'tableSort' | 'filters' | 'pageSize' | 'page'
>

export interface ViewColumn {
  readonly name: string
  readonly dataType: string
}

export interface AgentCard {
  readonly id: string
  readonly requestId: string // the result is sent under these two
  readonly callId: string
  readonly name: AgentActionName
  readonly action: AgentAction
  readonly connectionId: string | null // on which it acts, whatever is open when the user decides
  readonly client?: string // the outside client that proposes it
  readonly status: CardStatus
  readonly note?: string | undefined // progress, then the outcome or the user's reason
  readonly dbError?: string // the database's own words
  readonly tabId?: string // the tab that it opened or used

  readonly view?: TableView // of show_table
  readonly viewColumns?: readonly ViewColumn[]
  readonly snapshot?: TableViewSnapshot // what the view replaced
  readonly undone?: boolean

  readonly sandboxed?: boolean // of run_query: it runs in a session that can only read
  readonly mode?: 'preview' | 'run' // of propose_change: through Safe Run, or as it is
  readonly startGen?: number // the tab's generation before the run
  readonly safeRunPrev?: number | undefined // the token of the Safe Run that was there before

  readonly memoryText?: string // of remember: the note as the user may have changed it
  readonly memoryId?: string // once it is stored
}

/** A pending card waits for the user, a running one for what it started. The other states are final. */
export type CardStatus = 'pending' | 'running' | 'applied' | 'rejected' | 'failed' | 'cancelled'

/** By card id, in the order in which they were proposed. */
export type AgentCards = ReadonlyMap<string, AgentCard>

export type CardPatch = { readonly [Field in keyof AgentCard]?: AgentCard[Field] | undefined }

export function isOpen({ status }: Pick<AgentCard, 'status'>): boolean {
  return status === 'pending' || status === 'running'
}

export function isMemoryAction({ name }: Pick<AgentAction, 'name'>): boolean {
  return name === 'remember' || name === 'forget'
}
