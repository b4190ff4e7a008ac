// The props that every tool around a result gets.

import type { QueryResult } from '../../shared/results/query-result'
import type { WorkbenchTab } from '../store/session/workbench-tab'

export interface ToolProps {
  readonly tab: WorkbenchTab // without the text of a SQL tab
  readonly result: QueryResult
}

export interface DialogProps extends ToolProps {
  readonly open: boolean
  readonly onOpenChange: (open: boolean) => void
}
