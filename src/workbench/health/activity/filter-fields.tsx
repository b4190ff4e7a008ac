import { CheckLine } from '../../ui/check-line'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { SidebarSearch } from '../../ui/sidebar-search'
import type { SessionFilter } from './filter-sessions'
import type { ServerSession } from './server-session'

const ALL = 'all'
const nameValue = (name: string) => `name ${name}` // so that a database called "all" can be chosen

export interface FilterFieldsProps {
  sessions: readonly ServerSession[]
  filter: SessionFilter
  onChange: (filter: SessionFilter) => void
}

export function FilterFields({ sessions, filter, onChange }: FilterFieldsProps) {
  const { search, database, showsIdle, showsCurrent } = filter
  const names = new Set(sessions.flatMap((session) => session.database ?? []))
  if (database !== null) names.add(database) // its last session may have ended
  return (
    <>
      <SidebarSearch
        className="max-w-70 min-w-30 flex-1"
        placeholder="Filter by query, user, app or pid…"
        ariaLabel="Filter sessions"
        value={search}
        onChange={(text) => onChange({ ...filter, search: text })}
      />
      <Select
        value={database === null ? ALL : nameValue(database)}
        onValueChange={(value) =>
          onChange({
            ...filter,
            database: [...names].find((name) => nameValue(name) === value) ?? null,
          })
        }
      >
        <SelectTrigger aria-label="Database" className="w-36 shrink-0">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={ALL}>All databases</SelectItem>
          {[...names].sort().map((name) => (
            <SelectItem key={name} value={nameValue(name)}>
              {name}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <CheckLine
        label="Idle sessions"
        checked={showsIdle}
        onChange={(checked) => onChange({ ...filter, showsIdle: checked })}
      />
      <CheckLine
        label="This monitor"
        checked={showsCurrent}
        onChange={(checked) => onChange({ ...filter, showsCurrent: checked })}
      />
    </>
  )
}
