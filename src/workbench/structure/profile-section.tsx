import { useState } from 'react'
import { useColumnMasking, type ShownValue } from '../store/presentation/use-column-masking'
import { errorText } from '../../shared/errors/error-text'
import { DataTable, type DataTableColumn } from '../ui/data-table'
import { FieldError } from '../ui/field-error'
import { Pill } from '../ui/pill'
import { profileColumns, type ColumnProfile } from './column-profile'

/** How full and how varied the columns are, read on request, since that takes a pass over the table. */
export function ProfileSection({
  tabId,
  schema,
  table,
}: {
  tabId: string
  schema: string
  table: string
}) {
  const [profile, setProfile] = useState<Awaited<ReturnType<typeof profileColumns>> | null>(null)
  const [isProfiling, setProfiling] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const show = useColumnMasking(tabId)

  async function readProfile() {
    setError(null)
    setProfiling(true)
    try {
      setProfile(await profileColumns(schema, table))
    } catch (failure) {
      setError(errorText(failure))
    } finally {
      setProfiling(false)
    }
  }

  return (
    <section aria-label="Column profile" className="shrink-0 pt-3">
      <div className="flex flex-wrap items-center gap-2 px-2 pb-2">
        <h2 className="font-semibold">Column profile</h2>
        <Pill disabled={isProfiling} onClick={() => void readProfile()}>
          {isProfiling ? 'Profiling…' : profile ? 'Refresh' : 'Profile columns'}
        </Pill>
        {profile && (
          <span className="text-12 text-fg-2 tabular-nums">
            {profile.ms} ms · distinct counts are estimates
          </span>
        )}
        {error && <FieldError>{error}</FieldError>}
      </div>
      {profile && (
        <DataTable
          ariaLabel="Column profile"
          className="flex-none overflow-visible border-t border-line"
          rowNumbers={false}
          columns={profileFields(show)}
          rows={profile.rows}
          rowKey={(row) => row.column}
        />
      )}
    </section>
  )
}

function profileFields(show: ShownValue): readonly DataTableColumn<ColumnProfile>[] {
  const end = (which: 'min' | 'max', label: string): DataTableColumn<ColumnProfile> => ({
    key: which,
    label,
    width: 100,
    render: (row) => show(row.column, row[which]) ?? '',
    titleOf: (row) => show(row.column, row[which]) ?? undefined,
  })
  return [
    { key: 'column', label: 'Column', width: 160, render: (row) => row.column },
    { key: 'type', label: 'Type', width: 110, render: (row) => row.type },
    {
      key: 'null',
      label: 'Null %',
      width: 64,
      align: 'right',
      render: ({ nullPercent }) => (nullPercent === null ? '' : `${nullPercent}%`),
    },
    {
      key: 'distinct',
      label: 'Distinct ≈',
      width: 80,
      align: 'right',
      render: ({ distinct }) => distinct?.toLocaleString() ?? '',
    },
    end('min', 'Min'),
    end('max', 'Max'),
  ]
}
