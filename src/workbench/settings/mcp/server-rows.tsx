/*
 * Holds the rows that switch the MCP server on and choose its port. Both save a setting first and
 * call onChanged only after that, so the status is asked for once the change has been made. The
 * port is edited as a draft and saved on Enter or when the field loses focus, so half-typed
 * numbers are not stored.
 */
import { useState } from 'react'
import type { McpStatus } from '../../../shared/mcp/mcp-status'
import { cn } from '../../ui/cn'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { CheckRow } from '../setting-rows'
import { useSetting } from '../use-setting'

/**
 * Keyed by state, so a new server state won't compile until it has a colour here.
 */
const statusColours: Record<McpStatus['state'], string> = {
  listening: '',
  off: 'text-fg-2',
  error: 'text-danger-text',
  'port-in-use': 'text-danger-text',
}

export function SwitchRow({
  status,
  onChanged,
}: {
  /**
   * Undefined until the first answer arrives, and shown as "Off" until then.
   */
  status: McpStatus | undefined
  onChanged: () => Promise<void>
}) {
  const { value, change, error } = useSetting('mcpEnabled')
  return (
    <CheckRow
      caption="Server"
      checked={value}
      error={error}
      onChange={(isOn) => void change(isOn).then(onChanged)}
    >
      <span className="flex flex-1 flex-wrap justify-between gap-x-4">
        Turn on the MCP server
        <span role="status" className={cn(statusColours[status?.state ?? 'off'])}>
          {status?.message ?? 'Off'}
        </span>
      </span>
    </CheckRow>
  )
}

export function PortRow({ onChanged }: { onChanged: () => Promise<void> }) {
  const { value, change, error } = useSetting('mcpPort')
  const [draft, setDraft] = useState(String(value))
  const [seen, setSeen] = useState(value)
  // Takes over a value that changed outside the field. Setting state during render makes React
  // render again at once, and the comparison with seen stops that from repeating.
  if (value !== seen) {
    setSeen(value)
    setDraft(String(value))
  }

  function apply() {
    const port = parseMcpPort(draft)
    // Text that is no valid port is replaced by the saved one. An unchanged port isn't saved
    // again, so merely leaving the field does nothing.
    if (port === undefined) setDraft(String(value))
    else if (port !== value) void change(port).then(onChanged)
  }

  return (
    <Field layout="row" label="Port" hint="1024 to 65535, on 127.0.0.1 only" error={error}>
      {(control) => (
        <Input
          {...control}
          inputMode="numeric"
          autoComplete="off"
          className="w-24 font-mono"
          value={draft}
          onChange={({ target }) => setDraft(target.value)}
          onBlur={apply}
          onKeyDown={({ key }) => key === 'Enter' && apply()}
        />
      )}
    </Field>
  )
}

/**
 * Number('') is 0, so an empty field fails the lower bound, and letters give NaN, which is no
 * integer. "1023" is refused, "1024" and "65535" pass.
 */
function parseMcpPort(text: string): number | undefined {
  const port = Number(text)
  return Number.isInteger(port) && port >= 1_024 && port <= 65_535 ? port : undefined
}
