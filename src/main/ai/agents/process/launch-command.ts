// Which command starts a program? The program itself, except for the scripts that npm writes on Windows: those
// need a shell, which would read our arguments as commands, so what they would start is started instead.

import { win32 } from 'node:path'
import { files } from '../../../../desktop/files/in-file-process'

export interface LaunchCommand {
  readonly command: string
  readonly args: readonly string[]
}

const SCRIPT_TARGET = /"(?:%~dp0|%dp0%)\\?([^"%]+\.(js|mjs|cjs|exe))"/i

export async function launchCommand(
  path: string,
  args: readonly string[] = [],
  platform = process.platform,
): Promise<LaunchCommand> {
  const asItIs = { command: path, args }
  if (platform !== 'win32' || !/\.(?:cmd|bat)$/i.test(path)) return asItIs
  const [, relative, ending] = SCRIPT_TARGET.exec(await files.readText(path).catch(() => '')) ?? []
  if (!relative) return asItIs
  const target = win32.join(win32.dirname(path), relative)
  return ending!.toLowerCase() === 'exe'
    ? { command: target, args }
    : { command: 'node', args: [target, ...args] }
}
