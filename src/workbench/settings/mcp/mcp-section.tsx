/*
 * Puts the MCP settings together and holds what its rows share. useMcpServer supplies the status
 * and the token. The switch and port rows call refresh after a change, so that the status follows
 * without waiting for the next poll. Whether the token is shown is kept here because the token row
 * and the setup text must hide it together. Without access data, both of those are left out.
 */
import { useState } from 'react'
import { useSession } from '../../store/use-session'
import { Rows, SubHeading } from '../setting-rows'
import { ClientSetup } from './client-setup'
import { ConnectionAccess } from './connection-access'
import { RecentCalls } from './recent-calls'
import { PortRow, SwitchRow } from './server-rows'
import { TokenRow } from './token-row'
import { useMcpServer } from './use-mcp-server'

/** Lets AI tools outside Ketrel use its databases, and says which of them may do what. */
export function McpSection() {
  // Stands in for the port in the setup text while there is no status or its port is 0, which is
  // why the fallback uses || and not ??.
  const savedPort = useSession((session) => session.settings.mcpPort)
  const { status, access, refresh, regenerateToken } = useMcpServer()
  const [isTokenShown, setTokenShown] = useState(false)
  return (
    <>
      <p className="mb-4 text-fg-2">
        Let AI tools such as Claude Code, Cursor and Codex use your databases through Ketrel. They
        read in a read-only session, with sensitive values masked, and can only change data when you
        approve it here. They never get a password. Off by default, and every connection starts with
        no access.
      </p>
      <Rows>
        <SwitchRow status={status} onChanged={refresh} />
        <PortRow onChanged={refresh} />
        {access && (
          <TokenRow
            token={access.token}
            isShown={isTokenShown}
            onShow={setTokenShown}
            onRegenerate={regenerateToken}
          />
        )}
      </Rows>
      {access && (
        <>
          <SubHeading>Set up a client</SubHeading>
          <ClientSetup
            address={{ port: status?.port || savedPort, ...access }}
            isTokenShown={isTokenShown}
          />
        </>
      )}
      <SubHeading>What AI tools may do</SubHeading>
      <ConnectionAccess />
      <SubHeading>Recent calls</SubHeading>
      <RecentCalls calls={status?.activity ?? []} />
    </>
  )
}
