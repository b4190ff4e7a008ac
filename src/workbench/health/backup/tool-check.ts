// Is PostgreSQL's program for this task installed, and does its version fit the server?

import { useEffect, useState } from 'react'
import type { ToolInfo } from '../../../shared/admin/admin-jobs'
import { parseToolMajor } from '../../../shared/admin/tool-major'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'

export interface VersionCheck {
  readonly level: 'ok' | 'warn' | 'error'
  readonly message: string | null
}

export interface ToolCheck {
  readonly isLoading: boolean
  readonly info: ToolInfo | undefined
  readonly version: VersionCheck
}

/** Looks for the program each time it is mounted: the user may just have installed it. */
export function useToolCheck(tool: ToolInfo['tool']): ToolCheck {
  const [tools, setTools] = useState<readonly ToolInfo[]>()
  const serverVersion = useSession((session) => session.serverVersion)
  useEffect(() => {
    let isShown = true
    void ipc.admin
      .tools()
      .catch(() => [])
      .then((found) => isShown && setTools(found))
    return () => void (isShown = false)
  }, [])
  const info = tools?.find((candidate) => candidate.tool === tool)
  const version = checkToolVersion(tool, info?.major ?? null, parseToolMajor(serverVersion ?? ''))
  return { isLoading: tools === undefined, info, version }
}

export function checkToolVersion(
  tool: ToolInfo['tool'],
  toolMajor: number | null,
  serverMajor: number | null,
): VersionCheck {
  if (toolMajor === null || serverMajor === null || toolMajor === serverMajor) {
    return { level: 'ok', message: null }
  }
  if (tool === 'pg_dump' && toolMajor < serverMajor) {
    return {
      level: 'error',
      message:
        `pg_dump ${toolMajor} is older than the server (${serverMajor}) and will refuse to dump. ` +
        'Install a newer client or set its folder in Settings → Advanced.',
    }
  }
  return {
    level: 'warn',
    message:
      `${tool} is version ${toolMajor} but the server is ${serverMajor}. It may work, but matching ` +
      'majors is safest.',
  }
}
