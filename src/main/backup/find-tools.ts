// Where PostgreSQL's own programs lie on this machine, and which version each of them has.

import { homedir } from 'node:os'
import { findProgram } from '../../desktop/files/in-file-process'
import { readProgram } from '../../desktop/files/start-program'
import type { ToolInfo } from '../../shared/admin/admin-jobs'
import { parseToolMajor } from '../../shared/admin/tool-major'
import { errorText } from '../../shared/errors/error-text'
import { toolEnvironment } from './tool-environment'

export type Tool = ToolInfo['tool']

const TOOLS: readonly Tool[] = ['pg_dump', 'pg_restore', 'psql']
const VERSIONS = [18, 17, 16, 15, 14, 13]
const ANSWER_WITHIN_MS = 8_000

/** In the fixed order of the tools; a missing one has no path. */
export function detectTools(chosenFolder: string): Promise<ToolInfo[]> {
  return Promise.all(TOOLS.map((tool) => detectTool(tool, chosenFolder)))
}

async function detectTool(tool: Tool, chosenFolder: string): Promise<ToolInfo> {
  const path = (await findTool(tool, chosenFolder)) ?? null
  if (path === null) return { tool, path, version: null, major: null }
  try {
    const version = await versionOf(path)
    return { tool, path, version, major: parseToolMajor(version) }
  } catch (error) {
    return { tool, path, version: null, major: null, error: errorText(error) }
  }
}

async function versionOf(path: string): Promise<string> {
  return (await askTool(path, '--version')).trim().split('\n')[0]!
}

/**
 * Whether this psql can be told to refuse its own commands. Its fixes brought that to old versions too, so
 * the number of the version does not tell.
 */
export async function knowsRestrictions(psql: string): Promise<boolean> {
  const commands = await askTool(psql, '--help=commands').catch(() => '')
  return commands.includes(String.raw`\restrict`)
}

function askTool(path: string, question: string): Promise<string> {
  return readProgram(path, [question], { env: toolEnvironment({}), withinMs: ANSWER_WITHIN_MS })
}

/** Undefined when no folder has it. */
export function findTool(tool: Tool, chosenFolder: string): Promise<string | undefined> {
  const { platform, env } = process
  const places = { chosenFolder, searchPath: env.PATH ?? '', usualFolders: usualFolders(platform) }
  return findProgram(toolCandidates(tool, platform, places))
}

interface ToolPlaces {
  readonly chosenFolder: string // by the user; empty when none is
  readonly searchPath: string
  readonly usualFolders: readonly string[]
}

export function toolCandidates(
  tool: Tool,
  platform: NodeJS.Platform,
  { chosenFolder, searchPath, usualFolders }: ToolPlaces,
): string[] {
  const isWindows = platform === 'win32'
  const folders = [
    chosenFolder.trim(),
    ...searchPath.split(isWindows ? ';' : ':'),
    ...usualFolders,
  ].filter((folder) => folder !== '')
  const [separator, ending] = isWindows ? ['\\', '.exe'] : ['/', '']
  const paths = folders.map((folder) => {
    return `${folder.replace(/(?<![/\\])[/\\]+$/, '')}${separator}${tool}${ending}`
  })
  return [...new Set(paths)]
}

export function usualFolders(platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    return [
      ...['/opt/homebrew/opt', '/usr/local/opt'].flatMap((folder) => [
        `${folder}/libpq/bin`,
        ...VERSIONS.map((version) => `${folder}/postgresql@${version}/bin`),
      ]),
      '/Applications/Postgres.app/Contents/Versions/latest/bin',
      ...VERSIONS.map((version) => `/Library/PostgreSQL/${version}/bin`),
    ]
  }
  if (platform === 'win32') {
    const programs = process.env.ProgramFiles ?? 'C:\\Program Files'
    return VERSIONS.map((version) => `${programs}\\PostgreSQL\\${version}\\bin`)
  }
  return [
    ...VERSIONS.map((version) => `/usr/lib/postgresql/${version}/bin`),
    `${homedir()}/.local/bin`,
  ]
}
