// Stand-ins for the two coding agents, as programs of their own. None that is installed on the machine may ever
// start: it would run with that person's account.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { AiCliProvider } from '../../src/shared/ai/cli-agents'
import { atEnd } from './at-end'

const FILES = { codex: 'codex', 'claude-code': 'claude' }

export interface InstalledAgent {
  readonly path: string
  /** Whether anything that it started still runs. */
  isRunning(): boolean
}

/** One that asks the scripted model under this address and calls the tools that the model wants. */
export function installAgent(provider: AiCliProvider, modelUrl: string): InstalledAgent {
  const program = fileURLToPath(new URL(`agents/${FILES[provider]}.mjs`, import.meta.url))
  return installScript(
    provider,
    `export STAND_IN_MODEL='${modelUrl}' STAND_IN_HOME="$(dirname "$0")"
exec '${process.execPath}' '${program}' "$@"`,
  )
}

/** One that does what the lines of a shell script say, such as dying. */
export function installScript(provider: AiCliProvider, script: string): InstalledAgent {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-agent-'))
  atEnd(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, FILES[provider])
  const started = join(folder, 'started')
  writeFileSync(started, '')
  writeFileSync(path, `#!/bin/sh\necho $$ >> '${started}'\n${script}\n`, { mode: 0o755 })
  const groups = () => readFileSync(started, 'utf8').split('\n').filter(Boolean).map(Number)
  return { path, isRunning: () => groups().some(hasProcesses) }
}

function hasProcesses(group: number): boolean {
  try {
    process.kill(-group, 0)
    return true
  } catch {
    return false
  }
}

/** The login shell of a test, which reads nobody's profile. */
export function plainLoginShell(): string {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-shell-'))
  atEnd(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'shell')
  writeFileSync(path, '#!/bin/sh\nexec /bin/sh -c "$2"\n', { mode: 0o755 })
  return path
}
