// Which command starts a program? The program itself, except for the scripts that npm writes on Windows: those
// need a shell, which would read our arguments as commands, so what they would start is started instead.

import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'

export interface LaunchCommand {
  readonly command: string
  readonly args: readonly string[]
}

const SCRIPT_TARGET = /"(?:%~dp0|%dp0%)\\?([^"%]+\.(js|mjs|cjs|exe))"/i

export function launchCommand(
  path: string,
  args: readonly string[] = [],
  platform = process.platform,
): LaunchCommand {
  const asItIs = { command: path, args }
  if (platform !== 'win32' || !/\.(?:cmd|bat)$/i.test(path)) return asItIs
  const [, relative, ending] = SCRIPT_TARGET.exec(readText(path)) ?? []
  if (!relative) return asItIs
  const target = win32.join(win32.dirname(path), relative)
  return ending!.toLowerCase() === 'exe'
    ? { command: target, args }
    : { command: 'node', args: [target, ...args] }
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
