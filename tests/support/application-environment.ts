// What does an application that a test starts see of the person who runs the tests? Nothing that it could
// act with: it has a home of its own, and cannot start a coding agent that is signed in to their account.

import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { atEnd } from './at-end'

/** KETREL_BROWSER is where the machine has its browser; other variables of ours come from the test. */
const HANDED_ON = ['PATH', 'LANG', 'LC_ALL', 'TZ', 'TMPDIR', 'KETREL_BROWSER']

export function applicationEnvironment(dataFolder: string): NodeJS.ProcessEnv {
  hideAgents(dataFolder)
  ownHome ??= newHome()
  return {
    ...Object.fromEntries(HANDED_ON.map((name) => [name, process.env[name]])),
    HOME: ownHome,
    SHELL: join(ownHome, 'shell'),
    KETREL_USER_DATA: dataFolder,
  }
}

let ownHome: string | undefined // one for all applications of a test file, which may start again

function newHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
  atEnd(() => rmSync(home, { recursive: true, force: true, maxRetries: 20 }))
  // A login shell would read the machine's profile, and find the programs of its user.
  writeFileSync(join(home, 'shell'), '#!/bin/sh\nexec /bin/sh -c "$2"\n', { mode: 0o755 })
  return home
}

/**
 * Without a path the application would look for installed agents. A test that wants a stand-in writes its
 * path into the settings first, and it stays.
 */
function hideAgents(dataFolder: string): void {
  if (!statSync(dataFolder).isDirectory()) return // the start will fail
  const store = new Database(join(dataFolder, 'ketrel.db'))
  try {
    store.exec('CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)')
    const preset = store.prepare(
      `INSERT INTO settings (key, value) VALUES (?, ?)
       ON CONFLICT (key) DO UPDATE SET value = excluded.value WHERE value = '""'`,
    )
    const missing = JSON.stringify(join(dataFolder, 'no-agent'))
    for (const key of ['aiClaudeCodePath', 'aiCodexPath']) preset.run(key, missing)
  } catch (error) {
    // Nor does the application start with a damaged store.
    if ((error as { code?: unknown }).code !== 'SQLITE_NOTADB') throw error
  } finally {
    store.close()
  }
}
