/*
 * Edits the query of one side together with its connection, and passes both on only when the user
 * runs it. The draft is local state, seeded from the props, so typing does not reach the caller. A
 * connection of null means the one now open. ConnectionSelect translates between that null and the
 * strings that a select works with.
 */
import { useState } from 'react'
import { MAX_COMPARE_ROWS } from '../../store/compare/compare-records'
import type { SideName } from '../../store/compare/compare-session'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { TextArea } from '../../ui/text-area'
import { useSqlConnections } from './compare-sources'

/**
 * The select's value for a connection that has no id. It is turned back into null on the way out,
 * so onRun does not receive it.
 */
const OPEN_CONNECTION = '__active'

export interface QueryEditorProps {
  readonly side: SideName
  readonly connectionId: string | null
  readonly sql: string
  readonly onRun: (connectionId: string | null, sql: string) => void
  /**
   * Without this, no Cancel button is drawn.
   */
  readonly onCancel?: (() => void) | undefined
}

/** One read-only statement, and the connection that it is to run on. */
export function QueryEditor({ side, onRun, onCancel, ...start }: QueryEditorProps) {
  // useState reads the props at the first render only. To load another query into the editor, the
  // caller has to mount it anew, for instance with another key.
  const [connectionId, setConnectionId] = useState(start.connectionId)
  const [sql, setSql] = useState(start.sql)
  const run = () => {
    // The disabled button does not cover the keyboard shortcut, which also ends here, so blank
    // text is checked again. The trimmed statement is sent, while the field keeps what was typed.
    if (sql.trim() !== '') onRun(connectionId, sql.trim())
  }
  const name = side.toUpperCase()
  return (
    <div className="flex flex-col gap-2">
      <ConnectionSelect
        value={connectionId}
        onChange={setConnectionId}
        ariaLabel={`Connection for side ${name}`}
      />
      <TextArea
        autoFocus
        rows={3}
        aria-label={`Query for side ${name}`}
        placeholder="SELECT … (one read-only statement)"
        value={sql}
        onChange={({ target }) => setSql(target.value)}
        onKeyDown={(event) => {
          // Enter alone still makes a new line; only with Ctrl or Meta does it run the query.
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
          event.preventDefault()
          // Keeps the shortcut from also reaching key handlers of the components around the
          // editor.
          event.stopPropagation()
          run()
        }}
      />
      <div className="flex items-center gap-2">
        <Button type="button" size="sm" variant="primary" disabled={!sql.trim()} onClick={run}>
          Run
        </Button>
        {onCancel && (
          <Button type="button" size="sm" onClick={onCancel}>
            Cancel
          </Button>
        )}
        <span className="truncate text-12 text-fg-2">
          Read-only · up to {MAX_COMPARE_ROWS.toLocaleString()} rows
        </span>
      </div>
    </div>
  )
}

function ConnectionSelect({
  value,
  onChange,
  ariaLabel,
}: {
  value: string | null
  onChange: (id: string | null) => void
  ariaLabel: string
}) {
  const connections = useSqlConnections()
  const labelOf = useConnectionLabel()
  const openId = useSession((session) => session.activeConfig?.id)
  // The open connection can be meant in two ways: by null or by its own id.
  const isOpenOne = value === null || value === openId
  // Matches by id, or by the isOpen flag when the open connection is meant. With null and an open
  // entry whose id is "a", the ids differ but the flag finds it. If nothing matches, the select
  // gets an empty value and shows its placeholder.
  const chosen = connections.find(({ id, isOpen }) => id === value || (isOpenOne && isOpen))
  return (
    <Select
      value={chosen ? (chosen.id ?? OPEN_CONNECTION) : ''}
      onValueChange={(id) => onChange(id === OPEN_CONNECTION ? null : id)}
    >
      <SelectTrigger aria-label={ariaLabel} className="w-full">
        <SelectValue placeholder="Choose a connection" />
      </SelectTrigger>
      <SelectContent>
        {connections.map(({ id, name, isOpen }) => (
          <SelectItem key={id ?? ''} value={id ?? OPEN_CONNECTION}>
            {labelOf({ name })} {isOpen && <span className="text-12 opacity-70">connected</span>}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
