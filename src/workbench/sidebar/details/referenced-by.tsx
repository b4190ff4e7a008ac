import { GitBranch } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { openRelated } from '../../grid/foreign-keys/follow-key'
import { describeIncoming, incomingFks } from '../../grid/foreign-keys/foreign-key-group'
import { incomingCountText, useIncomingCounts } from '../../grid/foreign-keys/incoming-counts'
import {
  incomingRequestsForRow,
  openArgs,
  type IncomingRequest,
} from '../../grid/foreign-keys/key-lookup'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import type { DetailsMasking } from './use-details-masking'

const COLLAPSED_LIMIT = 10

export interface ReferencedByProps {
  schemaName: string
  tableName: string
  columns: readonly ColumnMeta[]
  row: Row // as the server has it: nothing refers to a value that is only staged
  masking: DetailsMasking
}

/** The rows of other tables that refer to this one. */
export function ReferencedBy({ schemaName, tableName, columns, row, masking }: ReferencedByProps) {
  const foreignKeys = useSession((session) => session.schema?.foreignKeys)
  const requests = useMemo(
    () => incomingRequestsForRow(incomingFks(foreignKeys, schemaName, tableName), columns, row),
    [foreignKeys, schemaName, tableName, columns, row],
  )
  const counts = useIncomingCounts(requests)
  const [showsAll, setShowsAll] = useState(false)
  if (requests.length === 0) return null

  /** The condition that the referring rows meet, with the values masked as in the fields above. */
  function conditionOf({ group, lookup }: IncomingRequest): string {
    return lookup.match
      .map(({ column, value }) => {
        const own = group.pairs.find((pair) => pair.column === column)?.refColumn
        const col = columns.findIndex(({ name }) => name === own)
        return `${column} = ${masking.show(col, value)}`
      })
      .join(' and ')
  }

  return (
    <section aria-label="Referenced by" className="mx-2 mt-2 border-t border-line pt-2.5">
      <h2 className="flex items-center gap-1.5 pb-1 text-12 font-semibold">
        <GitBranch className="size-3 text-fg-2" />
        Referenced by
      </h2>
      {requests.slice(0, showsAll ? undefined : COLLAPSED_LIMIT).map((request) => {
        const { group, lookup } = request
        const { key, schema, table } = group
        return (
          <button
            key={key}
            type="button"
            title={`Open ${schema}.${table} where ${conditionOf(request)}`}
            onClick={() => openRelated(openArgs(schema, table, lookup))}
            className={cn(
              '-mx-1 flex h-5.5 w-[calc(100%+8px)] items-center gap-2 rounded-xs px-1 text-left text-12 outline-none hover:bg-hover focus-visible:shadow-focus',
              counts.get(key)?.count === 0 && 'text-fg-3',
            )}
          >
            <span className="min-w-0 flex-1 truncate font-mono">{describeIncoming(group)}</span>
            <span className={cn('shrink-0', counts.get(key)?.count !== 0 && 'text-fg-2')}>
              → {incomingCountText(counts, key)}
            </span>
          </button>
        )
      })}
      {requests.length > COLLAPSED_LIMIT && (
        <Button
          type="button"
          variant="link"
          className="mt-1 text-12"
          onClick={() => setShowsAll(!showsAll)}
        >
          {showsAll ? 'Show fewer' : `Show all ${requests.length}`}
        </Button>
      )}
    </section>
  )
}
