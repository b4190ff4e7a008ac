// Where the tools around a result take their places. What has no entry here is not drawn.

import type { ComponentType } from 'react'
import type { QueryResult } from '../../shared/results/query-result'
import { InsertRowDialog } from './insert-row-dialog'
import type { WorkbenchTab } from '../store/tabs/workbench-tab'
import { ColumnsPopover } from './columns-popover'
import { ExportPopover } from './exports/export-popover'
import { ExportProgress } from './exports/export-progress'
import { SortPopover } from './sort-popover'

export interface ToolProps {
  readonly tab: WorkbenchTab // without the text of a SQL tab
  readonly result: QueryResult
}

export interface DialogProps extends ToolProps {
  readonly open: boolean
  readonly onOpenChange: (open: boolean) => void
}

export interface ResultSlots {
  /** The view "Chart"; offered as soon as it is here. */
  readonly ChartBody?: ComponentType<{ result: QueryResult }>
  /** At the left end of the footer while an export runs. */
  readonly ExportProgress: ComponentType
  /** Behind the button "Row". */
  readonly InsertRowDialog: ComponentType<DialogProps>
  /** Buttons of the footer, between finding and refreshing: columns, sort, compare. */
  readonly tools: readonly ComponentType<ToolProps>[]
  /** Entries of the footer's menu "More", in order. Wrap heavy dialogs in `lazyNamed`. */
  readonly more: readonly MoreEntry[]
  /** After the menu "More". */
  readonly ExportPopover: ComponentType<ToolProps>
}

export interface MoreEntry {
  readonly label: string
  readonly isOffered: (props: ToolProps & { readonly canWrite: boolean }) => boolean
  readonly Dialog: ComponentType<DialogProps>
}

export const resultSlots: ResultSlots = {
  ExportProgress,
  InsertRowDialog,
  tools: [ColumnsPopover, SortPopover],
  more: [],
  ExportPopover,
}
