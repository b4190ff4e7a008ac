/*
 * Lists the saved connections, each with a choice of how far AI tools may go. Both settings used
 * here are maps keyed by connection id, so a row reads its own entry and writes back a copy of the
 * map with that entry replaced. The level in force decides what else a row shows: the production
 * warning and the box for unmasked values appear only for levels that read rows.
 */
import { useId } from 'react'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { effectiveAccess } from '../../../shared/mcp/mcp-access'
import type { McpAccess } from '../../../shared/settings/settings-shape'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { useSession } from '../../store/use-session'
import { Checkbox } from '../../ui/checkbox'
import { FieldError } from '../../ui/field-error'
import { ChoiceLabel } from '../../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { useSetting } from '../use-setting'

/**
 * Runs from the least to the most access, and the menu keeps this order.
 */
const LEVELS: readonly { readonly level: McpAccess; readonly label: string }[] = [
  { level: 'off', label: 'Off' },
  { level: 'schema', label: 'Structure only' },
  { level: 'read', label: 'Structure and read queries' },
  { level: 'propose', label: 'Read, and propose changes' },
]

/** What outside AI tools may do with each connection. */
export function ConnectionAccess() {
  const connections = useSession((session) => session.savedConnections)
  if (connections.length === 0) {
    return <p className="pl-34 text-fg-2">Save a connection to allow AI tools on it.</p>
  }
  return (
    <ul className="flex flex-col gap-3 pl-34">
      {connections.map((connection) => (
        <AccessRow key={connection.id} connection={connection} />
      ))}
    </ul>
  )
}

/**
 * Each row calls useSetting itself, so an error from saving shows under the connection that was
 * changed.
 */
function AccessRow({ connection }: { connection: ConnectionConfig }) {
  const { id, engine, readOnly } = connection
  const name = useConnectionLabel()(connection)
  const { value, changeWith, error } = useSetting('connectionMcpAccess')
  // The tag is a user setting and not part of the connection, hence the lookup by id.
  const isProduction = useSession((session) => session.settings.connectionTags[id] === 'prod')
  // The stored level may be missing or not fit a read-only connection. The select, the warning and
  // the unmasked box all use this result, so they agree with each other.
  const access = effectiveAccess(value[id], readOnly)
  // The levels 'off' and 'schema' return no table rows, so they need neither the warning nor the
  // masking choice.
  const readsRows = access === 'read' || access === 'propose'
  // Conditions that don't hold leave a falsy value, which the filter drops so that no stray
  // separator is shown. A read-only connection without the prod tag ends up with two marks, its
  // engine and "read-only".
  const marks = [engine, isProduction && 'production', readOnly && 'read-only'].filter(Boolean)
  return (
    <li className="flex flex-col gap-1">
      <div className="flex items-center gap-3">
        <div className="min-w-0 flex-1">
          <p title={name} className="truncate font-medium">
            {name}
          </p>
          <p className="text-11 text-fg-2">{marks.join(' · ')}</p>
        </div>
        <Select
          value={access}
          onValueChange={(level: McpAccess) => {
            // Building on the map handed to the callback keeps the levels of the other
            // connections.
            void changeWith((levels) => ({ ...levels, [id]: level }))
          }}
        >
          <SelectTrigger aria-label={`AI tool access for ${name}`} className="w-56 shrink-0">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {LEVELS.map(({ level, label }) => {
              // A read-only connection can't take changes, so the level stays in the menu with its
              // reason but can't be picked.
              const isRefused = level === 'propose' && readOnly
              return (
                <SelectItem key={level} value={level} disabled={isRefused}>
                  {isRefused ? `${label} (connection is read-only)` : label}
                </SelectItem>
              )
            })}
          </SelectContent>
        </Select>
      </div>
      {error && <FieldError>{error}</FieldError>}
      {isProduction && readsRows && (
        <p className="text-12 text-warning-text">
          This is a production connection. AI tools will read live data
          {access === 'propose' && ' and can propose changes to it'}.
        </p>
      )}
      {readsRows && <UnmaskedCheck connectionId={id} />}
    </li>
  )
}

/**
 * Mounted only while the level reads rows. Hiding the box by lowering the level writes nothing to
 * this setting.
 */
function UnmaskedCheck({ connectionId }: { connectionId: string }) {
  const { value, changeWith, error } = useSetting('connectionMcpUnmasked')
  const boxId = useId()
  return (
    <>
      <ChoiceLabel htmlFor={boxId}>
        <Checkbox
          id={boxId}
          checked={value[connectionId] === true}
          onCheckedChange={(state) => {
            // The checkbox state can also be 'indeterminate', and the comparison makes sure that a
            // plain boolean is stored.
            void changeWith((unmasked) => ({ ...unmasked, [connectionId]: state === true }))
          }}
        />
        Send unmasked values to MCP clients
      </ChoiceLabel>
      {error && <FieldError>{error}</FieldError>}
    </>
  )
}
