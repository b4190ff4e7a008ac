/*
 * Offers two ways to compare the rows of a tab: with a result picked later, or with the same
 * statement run on another connection. Both end in the open action of the compare store, which
 * gets the tab as the first side and, for a connection, a query as the second.
 */
import { GitCompare } from 'lucide-react'
import { useCompare } from '../../store/compare/use-compare'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { IconButton } from '../../ui/icon-button'
import { MenuLabel, MenuSeparator } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import type { ToolProps } from '../tool-props'
import { queryOfTab, seedForTab, useSqlConnections } from './compare-sources'

/** Compares the shown rows with another result, or with those of another connection. */
export function CompareMenu({ tab }: ToolProps) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton
          variant="plain"
          label="Compare with…"
          title="Compare this result with another result, or run it on another connection"
        >
          <GitCompare />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Compare with" side="top" align="end">
        <Choices tab={tab} />
      </MenuContent>
    </Popover>
  )
}

/** The entries of the menu. They are built when it opens, since the query of a table may be long. */
function Choices({ tab }: Pick<ToolProps, 'tab'>) {
  const connections = useSqlConnections()
  const labelOf = useConnectionLabel()
  // Empty when the tab has no statement to run again; the entries for connections then give way to
  // a note.
  const sql = queryOfTab(tab)
  const secretValues = tab.queryResult?.secretValues
  // An omitted id and null mean different things. open() leaves the second side to be chosen,
  // open(null) takes the open connection that is not saved, and a text is the id of a saved one. A
  // plain truth check would confuse the first two.
  const open = (connectionId?: string | null) => {
    const other =
      connectionId !== undefined && ({ kind: 'query', connectionId, sql, secretValues } as const)
    useCompare.getState().open(seedForTab(tab), other || undefined)
  }
  // The three conditions on sql and connections exclude each other, so under the label stands
  // either one note or the entries.
  return (
    <>
      <MenuItem label="Compare with another result…" onClick={() => open()} />
      <MenuSeparator />
      <MenuLabel>Run this query read-only on…</MenuLabel>
      {sql === '' && <Nothing>This result has no query to re-run.</Nothing>}
      {sql !== '' && connections.length === 0 && <Nothing>No saved SQL connections.</Nothing>}
      {sql !== '' &&
        connections.map(({ id, name, isOpen }) => (
          <MenuItem
            key={id ?? ''}
            label={labelOf({ name })}
            hint={isOpen ? 'connected' : undefined}
            onClick={() => open(id)}
          />
        ))}
    </>
  )
}

/**
 * A plain paragraph, so it cannot be chosen like an entry.
 */
function Nothing({ children }: { children: string }) {
  return <p className="py-1 pr-2 pl-6.5 text-12 text-fg-2">{children}</p>
}
