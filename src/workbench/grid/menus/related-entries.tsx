import { ArrowUpRight, ListFilter } from 'lucide-react'
import { useMemo } from 'react'
import { isMac } from '../../ui/shortcut'
import { isStagedCell } from '../display-rows'
import { openReferenced, openRelated, referencedBy } from '../foreign-keys/follow-key'
import { describeIncoming, incomingFks } from '../foreign-keys/foreign-key-group'
import { incomingCountText, useIncomingCounts } from '../foreign-keys/incoming-counts'
import { incomingRequestsForRow, openArgs } from '../foreign-keys/key-lookup'
import { useOutgoingKeys } from '../foreign-keys/use-outgoing-keys'
import { useSession } from '../../store/use-session'
import { filterForValue, newFilterId } from '../../store/tables/filter-draft'
import { MenuLabel, MenuSeparator } from '../../ui/menu'
import { MenuItem } from '../../ui/menu-item'
import type { MenuPlace } from './cell-entries'

const MAX_LABEL_CHARS = 24
const MAX_REFERENCES = 12

/** From a loaded row of a table to others: rows with the same value, and those that keys connect it with. */
export function RelatedEntries(place: MenuPlace) {
  const { grid, row, column } = place
  const { originalIndex: col } = column
  const isMasked = !isStagedCell(row, col) && grid.masking.isHidden(row.originalIndex, col)
  if (grid.tab.kind !== 'table' || row.status === 'inserted' || isMasked) return null
  return (
    <>
      <ValueEntries {...place} />
      <ReferenceEntries {...place} />
    </>
  )
}

function ValueEntries({ grid, cell, row, column }: MenuPlace) {
  const { name, noEquality } = column.col
  const text = grid.textAt(cell.row, cell.col) ?? null
  const key = useOutgoingKeys(grid.tab).get(name)
  const lookup = key && referencedBy(row, grid.result.columns, key)
  const canFilter = text === null || !noEquality
  if (!canFilter && !lookup) return null
  return (
    <>
      <MenuSeparator />
      {canFilter && (
        <MenuItem
          icon={<ListFilter />}
          label={`Filter: ${name} ${text === null ? 'is null' : `= ${shortened(text)}`}`}
          onClick={() =>
            useSession.getState().addFilter({ id: newFilterId(), ...filterForValue(name, text) })
          }
        />
      )}
      {key && lookup && (
        <>
          <MenuItem
            icon={<ArrowUpRight />}
            label={`Open ${key.refTable} row`}
            onClick={() => openReferenced(key, lookup)}
          />
          <MenuItem
            label={`Peek ${key.refTable} row`}
            hint={isMac ? '⌥↵' : 'Alt+Enter'}
            onClick={() => grid.run('peekForeignRow', cell)}
          />
        </>
      )}
    </>
  )
}

/** Lists the tables whose rows refer to this one. */
function ReferenceEntries({ grid: { tab, result }, row }: MenuPlace) {
  const { tableSchema = '', tableName = '' } = tab
  const foreignKeys = useSession((session) => session.schema?.foreignKeys)
  const loaded = result.rows[row.originalIndex]
  const requests = useMemo(() => {
    const groups = incomingFks(foreignKeys, tableSchema, tableName)
    return loaded ? incomingRequestsForRow(groups, result.columns, loaded) : []
  }, [foreignKeys, tableSchema, tableName, result, loaded])
  const counts = useIncomingCounts(requests)
  if (requests.length === 0) return null
  const more = requests.length - MAX_REFERENCES
  return (
    <>
      <MenuSeparator />
      <MenuLabel>Referenced by</MenuLabel>
      {requests.slice(0, MAX_REFERENCES).map(({ group, lookup }) => (
        <MenuItem
          key={group.key}
          label={`${describeIncoming(group)} → ${incomingCountText(counts, group.key)}`}
          disabled={counts.get(group.key)?.count === 0}
          onClick={() => openRelated(openArgs(group.schema, group.table, lookup))}
        />
      ))}
      {more > 0 && (
        <MenuItem
          label={`+ ${more} more in the Details panel`}
          onClick={() => useSession.getState().setRightPanelMode('details')}
        />
      )}
    </>
  )
}

/** Shortens a value for a menu. A blank text is put in quotes, or there would be nothing to read. */
function shortened(text: string): string {
  if (text.trim() === '') return `'${text.slice(0, MAX_LABEL_CHARS)}'`
  return text.length > MAX_LABEL_CHARS ? `${text.slice(0, MAX_LABEL_CHARS)}…` : text
}
