// The folder of the coding agents: an empty one that they work in, so that they find nothing to read or change,
// and beside it the files of a running answer, which hold a token and the schema.

import { randomUUID } from 'node:crypto'
import { chmodSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { OWNER_ONLY } from '../../files/owner-only'

export interface AgentFolder {
  readonly path: string
  readonly empty: string
}

const OWNER_FOLDER = 0o700
const RUN_FILE = /^(?:mcp-.+\.json|system-.+\.txt)$/

export function openAgentFolder(dataFolder: string): AgentFolder {
  const path = folderIn(dataFolder)
  const empty = join(path, 'empty')
  mkdirSync(empty, { recursive: true, mode: OWNER_FOLDER })
  try {
    if (process.platform !== 'win32') chmodSync(empty, OWNER_FOLDER) // it may be older than this rule
  } catch {
    // The folder belongs to another user, who decides about its rights.
  }
  return { path, empty }
}

export function writeRunFile(folder: string, kind: 'mcp' | 'system', text: string): string {
  const path = join(folder, `${kind}-${randomUUID()}.${kind === 'mcp' ? 'json' : 'txt'}`)
  writeFileSync(path, text, { mode: OWNER_ONLY, flag: 'wx' })
  return path
}

/** Removes the files of answers that a crash cut off. Called at start, before any answer runs. */
export function removeLeftOverRunFiles(dataFolder: string): void {
  const folder = folderIn(dataFolder)
  for (const name of filesIn(folder)) {
    if (RUN_FILE.test(name)) rmSync(join(folder, name), { force: true })
  }
}

function folderIn(dataFolder: string): string {
  return join(dataFolder, 'ai-cli')
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // no agent has ever run
  }
}
