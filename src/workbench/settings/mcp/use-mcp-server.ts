// The state of the MCP server while its settings are shown, and what a client needs to reach it.

import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { McpSetup, McpStatus } from '../../../shared/mcp/mcp-status'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'

const ASK_EVERY_MS = 1_500

export function useMcpServer() {
  const isOn = useSession((session) => session.settings.mcpEnabled)
  const [status, setStatus] = useState<McpStatus>()
  const [access, setAccess] = useState<{ token: string; bridge: McpSetup }>()
  // Numbers the requests, since answers may arrive out of order. If request 2 starts before
  // request 1 has answered, the answer to 1 is dropped because 1 is no longer the newest.
  const newestAsk = useRef(0)

  async function refresh() {
    const ask = ++newestAsk.current
    const answer = await ipc.mcp.status().catch(() => undefined) // what was shown stays
    if (answer && ask === newestAsk.current) setStatus(answer)
  }
  const refreshNow = useEffectEvent(() => void refresh())
  useEffect(() => {
    refreshNow()
    const timer = setInterval(() => {
      // A hidden window skips its turns, and the first tick after it is visible again catches up.
      if (!document.hidden) refreshNow()
    }, ASK_EVERY_MS)
    return () => clearInterval(timer)
  }, [])

  useEffect(() => {
    if (!isOn) return
    let isWanted = true
    // Both answers are needed for a setup text, so if either fails, access stays undefined.
    Promise.all([ipc.mcp.token(), ipc.mcp.setup()]).then(
      ([token, bridge]) => {
        if (isWanted) setAccess({ token, bridge })
      },
      () => {},
    )
    return () => {
      // Drops an answer that arrives after the server was switched off, which would otherwise
      // bring the cleared token back.
      isWanted = false
      setAccess(undefined)
    }
  }, [isOn])

  async function regenerateToken() {
    // A failure is passed on to the caller, and the token held in access stays as it was.
    const token = await ipc.mcp.regenerateToken()
    // If access was cleared while waiting, it stays cleared.
    setAccess((access) => access && { ...access, token })
  }
  return { status, access, refresh, regenerateToken }
}
