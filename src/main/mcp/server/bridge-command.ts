// How a client that can only start programs starts the bridge. Clients hand their programs few variables, so
// the command names everything it needs.

import { join } from 'node:path'
import type { ShellFacts } from '../../../desktop/desktop-shell'
import { builtFolder, usualDataFolder } from '../../../desktop/system/shell-facts'
import type { McpSetup } from '../../../shared/mcp/mcp-status'
import { installedLauncher } from '../../launch/launcher'

export function bridgeCommand({
  platform,
  dataFolder,
  packaged,
}: Pick<ShellFacts, 'platform' | 'dataFolder' | 'packaged'>): McpSetup {
  const { APPDATA, APPIMAGE } = process.env
  const isUsual = dataFolder === usualDataFolder({ APPDATA }, platform)
  const env: Record<string, string> = isUsual ? {} : { KETREL_USER_DATA: dataFolder }
  const launcher = installedLauncher()
  const about = { platform, env, launcherInstalled: launcher !== undefined }
  if (launcher !== undefined) {
    if (!packaged) env.KETREL_NODE = process.execPath // a checkout brings none of its own
    return { ...about, command: launcher, args: ['mcp'] }
  }
  // The files within an AppImage are gone when it ends.
  if (APPIMAGE) return { ...about, command: APPIMAGE, args: ['--ketrel-mcp-bridge'] }
  return { ...about, command: process.execPath, args: [join(builtFolder, 'mcp-bridge.js')] }
}
