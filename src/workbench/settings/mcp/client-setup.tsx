/*
 * Lets the user pick an AI client and shows the hint and setup text that MCP_CLIENTS holds for it.
 * The text is built twice from the same address: once for display, with the token masked unless it
 * is shown, and once for the copy button, with the real token.
 */
import { useState } from 'react'
import { CodeBlock } from '../../ui/code-block'
import { Hint } from '../../ui/hint'
import { Segmented } from '../../ui/segmented'
import { MCP_CLIENTS, type McpAddress, type McpClient } from './client-setup-texts'
import { CopyTextButton } from './copy-text-button'
import { MASKED_TOKEN } from './token-row'

/**
 * Object.keys returns plain strings, so the cast restores the key type that the lookup needs.
 */
const OPTIONS = (Object.keys(MCP_CLIENTS) as McpClient[]).map((value) => ({
  value,
  label: MCP_CLIENTS[value].label,
}))

export interface ClientSetupProps {
  address: McpAddress
  isTokenShown: boolean
}

/** Copies the whole text, also while the token in it is hidden. */
export function ClientSetup({ address, isTokenShown }: ClientSetupProps) {
  const [client, setClient] = useState<McpClient>('claude-code')
  const { hint, setup } = MCP_CLIENTS[client]
  return (
    <div className="flex flex-col gap-2 pl-34">
      <Segmented
        ariaLabel="Client"
        size="sm"
        options={OPTIONS}
        value={client}
        onChange={setClient}
        className="-ml-2"
      />
      <Hint>{hint(address.bridge)}</Hint>
      <CodeBlock>{setup(isTokenShown ? address : { ...address, token: MASKED_TOKEN })}</CodeBlock>
      <div>
        <CopyTextButton text={setup(address)} />
      </div>
    </div>
  )
}
