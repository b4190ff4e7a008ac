/*
 * Lists the aliases of one index and lets the user add or remove them. Both changes take the same
 * path: a confirmation, one request to the cluster, then a new reading of the list, so the table
 * shows what the cluster reports and not a local guess. The typed name, the selection and the last
 * failure are local state. Without write access the controls are disabled and the reason becomes
 * their tooltip.
 */
import { Plus, Trash2 } from 'lucide-react'
import { useState, type FormEvent } from 'react'
import type { OsAlias } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { Input } from '../../ui/input'
import { Pill } from '../../ui/pill'
import { Strip } from '../../ui/strip'
import { askCluster } from '../ask-cluster'
import { errMessage } from '../err-message'
import { ErrorLine } from '../error-line'
import { OsBadge } from '../os-badge'
import { useReading } from '../../ui/use-reading'

export function IndexAliasesSection({ indexName }: { indexName: string }) {
  const { canWrite, reason } = useOsWriteAccess()
  // The call returns aliases of other indexes too, so they are filtered here. The index name also
  // serves as the key of the reading.
  const { data, error, reload } = useReading(indexName, async () =>
    (await ipc.os.aliases()).filter(({ index }) => index === indexName),
  )
  const [typed, setTyped] = useState('')
  const [selectedAlias, setSelectedAlias] = useState<string>()
  // Kept apart from the error of the reading, and shown in preference to it.
  const [failure, setFailure] = useState<string | null>(null)
  const rows = data ?? []
  // The selection is held by name, so it survives a reload that moves the row. Once the alias is
  // removed this gives -1, selected is undefined and the Remove button is disabled.
  const selectedIndex = rows.findIndex(({ alias }) => alias === selectedAlias)
  const selected = rows[selectedIndex]
  const name = typed.trim()

  /** Resolves to whether the cluster has taken it. */
  async function change(action: 'add' | 'remove', alias: string): Promise<boolean> {
    // Nothing has changed yet at this point: a refusal leaves an earlier failure on view and sends
    // no request.
    const confirmed = await confirmOsWrite(questionFor(action, alias, indexName))
    if (!confirmed) return false
    setFailure(null)
    try {
      // The action is the key of the entry. Adding people to users sends
      // {"actions":[{"add":{"index":"users","alias":"people"}}]}.
      const body = JSON.stringify({ actions: [{ [action]: { index: indexName, alias } }] })
      await askCluster({ method: 'POST', path: '/_aliases', body })
      // Awaited before reporting success, so the caller goes on only after the reload has settled.
      await reload()
      return true
    } catch (cause) {
      // Names the alias, because the input may hold another name by the time the failure arrives.
      setFailure(`${alias}: ${errMessage(cause)}`)
      return false
    }
  }

  async function add(event: FormEvent) {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault()
    if (!canWrite || name === '') return
    setTyped('') // for the next name, which may be typed before the answer comes
    // After a refusal or failure the name returns, but only into an empty field. If "logs" fails
    // while "users" has been typed, "users" stays.
    if (!(await change('add', name))) setTyped((next) => next || name)
  }

  return (
    <>
      <ErrorLine>{failure ?? error}</ErrorLine>
      <DataTable
        ariaLabel={`Aliases of ${indexName}`}
        columns={COLUMNS}
        rows={rows}
        rowKey={({ alias }) => alias}
        selectedIndex={selected ? selectedIndex : null}
        onSelect={({ alias }) => setSelectedAlias(alias)}
        empty={data ? 'No aliases point at this index' : 'Loading…'}
      />
      <Strip footer>
        <form onSubmit={(event) => void add(event)} className="mr-auto flex min-w-0 gap-1">
          <Input
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
            placeholder="alias name"
            aria-label="New alias name"
            autoComplete="off"
            spellCheck={false}
            disabled={!canWrite}
            className="h-6 w-50 shrink font-mono"
          />
          <Pill type="submit" disabled={!canWrite || name === ''} title={reason ?? 'Add alias'}>
            <Plus /> Add alias
          </Pill>
        </form>
        <Pill
          disabled={!canWrite || !selected}
          title={reason ?? 'Remove the selected alias'}
          className="text-danger-text"
          onClick={() => selected && void change('remove', selected.alias)}
        >
          <Trash2 /> Remove
        </Pill>
      </Strip>
    </>
  )
}

/**
 * The text names both alias and index, as this dialog is the last step before the request. Only
 * removal is marked destructive, since clients may depend on the alias.
 */
function questionFor(action: 'add' | 'remove', alias: string, index: string) {
  return action === 'add'
    ? {
        title: `Add alias ${alias}?`,
        description: `${alias} will point at ${index}.`,
        confirmLabel: 'Add alias',
      }
    : {
        title: `Remove alias ${alias}?`,
        description: `${alias} will no longer point at ${index}. Clients using it may break.`,
        confirmLabel: 'Remove alias',
        destructive: true,
      }
}

const COLUMNS: readonly DataTableColumn<OsAlias>[] = [
  { key: 'alias', label: 'Alias', width: 260, render: ({ alias }) => alias },
  {
    key: 'write',
    label: 'Write index',
    width: 100,
    sans: true,
    render: ({ isWriteIndex }) => (isWriteIndex ? <OsBadge>write</OsBadge> : ''),
  },
  {
    key: 'filter',
    label: 'Filter',
    render: ({ filter }) => filter,
    // Null, for an alias without a filter, becomes undefined and so gives no tooltip.
    titleOf: ({ filter }) => filter ?? undefined,
  },
]
