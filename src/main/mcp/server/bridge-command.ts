// How a client that can only start programs starts the bridge. Clients hand their programs few variables, so
// the command names everything it needs.

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { ShellFacts } from '../../../desktop/desktop-shell'
import { builtFolder, usualDataFolder } from '../../../desktop/system/shell-facts'
import type { McpSetup } from '../../../shared/mcp/mcp-status'

export function bridgeCommand({
  platform,
  dataFolder,
}: Pick<ShellFacts, 'platform' | 'dataFolder'>): McpSetup {
  const { APPDATA, APPIMAGE } = process.env
  const isUsual = dataFolder === usualDataFolder({ APPDATA }, platform)
  const env: Record<string, string> = isUsual ? {} : { KETREL_USER_DATA: dataFolder }
  const launcher = installedLauncher()
  const about = { platform, env, launcherInstalled: launcher !== undefined }
  if (launcher !== undefined) return { ...about, command: launcher, args: ['mcp'] }
  // The files within an AppImage are gone when it ends.
  if (APPIMAGE) return { ...about, command: APPIMAGE, args: ['--ketrel-mcp-bridge'] }
  return { ...about, command: process.execPath, args: [join(builtFolder, 'mcp-bridge.js')] }
}

function installedLauncher(): string | undefined {
  const folders = [join(homedir(), '.local', 'bin'), '/usr/local/bin']
  return folders.map((folder) => join(folder, 'ketrel')).find((path) => existsSync(path))
}
