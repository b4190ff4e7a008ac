/*
 * Reads the running tasks, narrows them by a filter text and cancels the selected one after a
 * confirmation. The selection is kept as a task id and looked up among the shown rows on each
 * render, so a task that has ended or is filtered out is no longer selected and cannot be
 * cancelled by mistake. After a cancel request the list is read again.
 */
import { Square } from 'lucide-react'
import { useState } from 'react'
import { counted } from '../../../shared/plural'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { askCluster } from '../ask-cluster'
import { errMessage } from '../err-message'
import { ErrorLine } from '../error-line'
import { useRest } from '../use-rest'
import { ViewAction } from '../view-action'
import { SectionBar } from './section-bar'
import { taskRows, type TaskRow } from './task-rows'

const NO_TASKS: readonly TaskRow[] = []

export function TasksView() {
  const { data, error, isLoading, reload } = useRest('/_tasks?detailed=true', taskRows)
  const { canWrite, reason } = useOsWriteAccess()
  const [filter, setFilter] = useState('')
  const [selectedId, setSelectedId] = useState<string>()
  // Kept apart from the error of the reading, so that the reload after a failed cancel does not
  // wipe its message.
  const [failure, setFailure] = useState<string | null>(null)
  const wanted = filter.trim().toLowerCase()
  // Looks in the action and the description, not in the id or the node. An empty filter lets every
  // task through, as each text includes the empty one.
  const shown = (data ?? NO_TASKS).filter(({ action, description }) =>
    [action, description].some((text) => text.toLowerCase().includes(wanted)),
  )
  const selectedIndex = shown.findIndex(({ id }) => id === selectedId)
  // Undefined when the index is -1, which also disables the cancel button.
  const selected = shown[selectedIndex]

  async function cancel({ id, action }: TaskRow) {
    const confirmed = await confirmOsWrite({
      title: 'Cancel task?',
      description: `${action} (${id}) will be cancelled.`,
      confirmLabel: 'Cancel task',
      destructive: true,
    })
    if (!confirmed) return
    // Only now, after the confirmation, is an earlier failure out of date; declining the dialog
    // leaves it in view.
    setFailure(null)
    try {
      // A task id has a colon between node and number, so it is encoded for the path: abc:12 is
      // sent as abc%3A12.
      await askCluster({ method: 'POST', path: `/_tasks/${encodeURIComponent(id)}/_cancel` })
    } catch (cause) {
      setFailure(`The task was not cancelled: ${errMessage(cause)}`)
    }
    // Also after a failure, because the task may have ended by itself in the meantime.
    await reload()
  }

  return (
    <>
      <SectionBar
        filter={filter}
        onFilter={setFilter}
        isLoading={isLoading}
        onRefresh={() => void reload()}
      >
        <span className="mr-auto min-w-0 truncate text-12 text-fg-2 tabular-nums">
          {counted(shown.length, 'task')}
        </span>
        <ViewAction
          icon={<Square className="size-3" />}
          label="Cancel task"
          disabled={!canWrite || !selected?.cancellable}
          title={reason ?? 'Cancel the selected task'}
          onClick={() => selected && void cancel(selected)}
        />
      </SectionBar>
      <ErrorLine>{failure ?? (data && error)}</ErrorLine>
      <DataTable
        ariaLabel="Tasks"
        columns={COLUMNS}
        rows={shown}
        rowKey={({ id }) => id}
        selectedIndex={selectedIndex < 0 ? null : selectedIndex}
        onSelect={({ id }) => setSelectedId(id)}
        empty={error ?? (data ? 'No running tasks' : 'Loading…')}
      />
    </>
  )
}

const COLUMNS: readonly DataTableColumn<TaskRow>[] = [
  { key: 'id', label: 'Task', width: 220, render: ({ id }) => id },
  {
    key: 'action',
    label: 'Action',
    width: 260,
    render: ({ action }) => action,
    titleOf: ({ action }) => action,
  },
  { key: 'node', label: 'Node', width: 140, render: ({ node }) => node },
  {
    key: 'running',
    label: 'Running',
    width: 90,
    align: 'right',
    // Already a text with its unit, made in task-rows, so it cannot be compared as a number.
    render: ({ running }) => running,
  },
  {
    key: 'cancel',
    label: 'Cancellable',
    width: 90,
    sans: true,
    // The same flag decides whether the cancel button is enabled for the selected row.
    render: ({ cancellable }) => (cancellable ? 'yes' : 'no'),
  },
  {
    key: 'desc',
    label: 'Description',
    render: ({ description }) => description,
    titleOf: ({ description }) => description,
  },
]
