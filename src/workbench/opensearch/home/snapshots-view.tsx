// The backups that the cluster keeps in its repositories.

import { Camera, RotateCcw } from 'lucide-react'
import { useMemo, useState } from 'react'
import { isRecord } from '../../../shared/is-record'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { DataTable } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { Loading } from '../../ui/loading'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { askCluster, wholeAnswer } from '../ask-cluster'
import { errMessage } from '../err-message'
import { ErrorLine } from '../error-line'
import { useRest } from '../use-rest'
import { ViewAction } from '../view-action'
import { catRowsOf, columnsFor, catText, type CatRow } from './cat-rows'
import { SectionBar } from './section-bar'

interface Repository {
  readonly name: string
  readonly type: string
}

const WIDTHS = { id: 220, status: 90 }

/**
 * Settles what can be shown before any snapshot is read. The error is tested first, or a failed
 * reading without data would look like one still loading. Snapshots is mounted only with at least
 * one repository, which its initial state relies on.
 */
export function SnapshotsView() {
  const { data: repositories, error } = useRest('/_snapshot', repositoriesOf)
  if (error !== null) return <EmptyState title="Snapshots are not available" hint={error} />
  if (!repositories) return <Loading>Loading repositories…</Loading>
  if (repositories.length === 0) {
    return (
      <EmptyState
        title="No snapshot repositories registered"
        hint="Register one with PUT /_snapshot/<name> in the console."
      />
    )
  }
  return <Snapshots repositories={repositories} />
}

function Snapshots({ repositories }: { repositories: readonly Repository[] }) {
  const { canWrite, reason } = useOsWriteAccess()
  // The caller has ruled out an empty list. The first repository is only the starting choice; a
  // later list does not change it.
  const [repository, setRepository] = useState(repositories[0]!.name)
  // Held as the row object and found again by identity. Once a reading brings new row objects it
  // is no longer found, and Restore is disabled until a row is selected again.
  const [selected, setSelected] = useState<CatRow>()
  const [notice, setNotice] = useState<string | null>(null)
  const [isCreating, setCreating] = useState(false) // a second click would ask for the same name again
  // Follows the chosen repository, so the rows read are those of the name shown in the select.
  const path = `/_cat/snapshots/${encodeURIComponent(repository)}?format=json`
  const { data, error, isLoading, reload } = useRest(path, catRowsOf)
  const rows = data ?? NO_ROWS
  // The columns are worked out from the rows themselves, so they are computed again only when the
  // rows change.
  const columns = useMemo(() => columnsFor(rows, WIDTHS), [rows])
  const selectedIndex = selected ? rows.indexOf(selected) : -1

  async function create() {
    // Takes the time in UTC down to the second and replaces the T and the colons: a time part of
    // T05:06:07.890Z ends the name as -05-06-07. The name is fixed before the question, so the
    // user confirms exactly the one that is sent.
    const name = `snapshot-${new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-')}`
    const confirmed = await confirmOsWrite({
      title: 'Create snapshot?',
      description: `A snapshot of all indices named ${name} will be written to ${repository}.`,
      confirmLabel: 'Create snapshot',
    })
    if (!confirmed) return
    // Set only after the confirmation, so a declined dialog leaves the button as it was. The
    // finally below clears it on success and failure alike.
    setCreating(true)
    try {
      // The cluster answers this request once the snapshot has begun, not when it is complete,
      // hence the word Started in the notice.
      await sendSnapshot('PUT', [repository, name], '{}')
      setNotice(`Started ${name}`)
    } catch (failure) {
      setNotice(`Failed: ${errMessage(failure)}`)
    } finally {
      setCreating(false)
    }
    // Runs after a failure too, so the table shows what the repository holds now.
    await reload()
  }

  // Uses the repository chosen at the moment together with the id of the row, and asks the user to
  // type that id. The list is not read again, since a restore adds indexes and no snapshots.
  async function restore(row: CatRow) {
    const id = catText(row.id) ?? ''
    const confirmed = await confirmOsWrite({
      title: `Restore ${id}?`,
      description:
        'Indices are restored under a "restored-" prefix so existing indices are not overwritten.',
      confirmLabel: 'Restore',
      destructive: true,
      typeToConfirm: id,
    })
    if (!confirmed) return
    try {
      // RESTORED leaves out the indexes whose names begin with a dot and renames the others, so
      // logs comes back as restored-logs beside the one in use.
      await sendSnapshot('POST', [repository, id, '_restore'], JSON.stringify(RESTORED))
      setNotice(`Restoring ${id}…`)
    } catch (failure) {
      setNotice(`Restore failed: ${errMessage(failure)}`)
    }
  }

  return (
    <>
      <SectionBar isLoading={isLoading} onRefresh={() => void reload()}>
        <span className="text-12 text-fg-2">Repository</span>
        <Select
          value={repository}
          onValueChange={(chosen) => {
            setRepository(chosen)
            // The selected row belongs to the repository just left; its id must not be combined
            // with the new one.
            setSelected(undefined)
          }}
        >
          <SelectTrigger aria-label="Snapshot repository" className="w-45 min-w-24 shrink">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {repositories.map(({ name, type }) => (
              <SelectItem key={name} value={name}>
                {`${name} (${type})`}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <span
          role="status"
          title={notice ?? undefined}
          className="mr-auto truncate text-12 text-fg-2"
        >
          {notice}
        </span>
        <ViewAction
          icon={<Camera />}
          label="Create snapshot"
          title={reason ?? 'Create snapshot'}
          disabled={!canWrite || isCreating}
          onClick={() => void create()}
        />
        <ViewAction
          icon={<RotateCcw />}
          label="Restore…"
          title={reason ?? 'Restore the selected snapshot'}
          disabled={!canWrite || selectedIndex < 0}
          onClick={() => selected && void restore(selected)}
        />
      </SectionBar>
      <ErrorLine>{data && error}</ErrorLine>
      <DataTable
        ariaLabel="Snapshots"
        columns={columns}
        rows={rows}
        rowKey={(_row, position) => position}
        selectedIndex={selectedIndex < 0 ? null : selectedIndex}
        onSelect={setSelected}
        empty={error ?? (data ? 'No snapshots in this repository' : 'Loading…')}
      />
    </>
  )
}

/**
 * One shared array, so that the rows keep their identity while there is no data and the memo of
 * the columns holds.
 */
const NO_ROWS: readonly CatRow[] = []

// With their aliases, the copies would be found and written to in place of the indexes that are in use.
const RESTORED = {
  indices: '*,-.*',
  rename_pattern: '(.+)',
  rename_replacement: 'restored-$1',
  include_global_state: false,
  include_aliases: false,
}

/**
 * Encodes each name on its own and then joins them, so a slash within a name cannot split the
 * path. The names backups, nightly and _restore give /_snapshot/backups/nightly/_restore. A
 * failure is thrown on to create or restore, which put it in the notice.
 */
async function sendSnapshot(method: 'PUT' | 'POST', names: string[], body: string): Promise<void> {
  const path = `/_snapshot/${names.map(encodeURIComponent).join('/')}`
  await askCluster({ method, path, body }, wholeAnswer)
}

/**
 * The answer is an object with the repository names as its keys. A body of another shape gives an
 * empty list, and a repository without a type gets an empty text.
 */
function repositoriesOf(body: unknown): readonly Repository[] {
  return Object.entries(isRecord(body) ? body : {}).map(([name, repository]) => ({
    name,
    type: (isRecord(repository) && catText(repository.type)) || '',
  }))
}
