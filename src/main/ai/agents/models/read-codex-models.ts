// Reads the models that Codex offers to the account that is signed in.

import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { files } from '../../../../desktop/files/in-file-process'
import { isRecord } from '../../../../shared/is-record'
import { askCodex, type CodexFacts } from '../codex/ask-codex'
import type { CodexServer } from '../codex/codex-server'
import { codexEnvironment } from '../process/agent-environment'
import { parseLine } from '../process/parse-line'

const LIMIT_MS = 60_000 // on a busy machine its start alone takes long
const MAX_PAGES = 20
const REFRESH_WITHIN_MS = 3_000
const LOOK_EVERY_MS = 100

export interface CodexList {
  readonly pages: readonly Record<string, unknown>[] // empty when it refuses to list them
  readonly version: string | undefined
}

/** Rejects with the reason when Codex does not answer. */
export function readCodexModels(path: string, emptyFolder: string): Promise<CodexList> {
  const ask = async (codex: CodexServer, facts: CodexFacts): Promise<CodexList> => {
    const { version } = facts
    const pages = await readPages(codex)
    if (pages.length === 0 || !(await isRenewed(codex, facts))) return { pages, version }
    const renewed = await readPages(codex)
    return { pages: renewed.length > 0 ? renewed : pages, version }
  }
  return askCodex({ path, emptyFolder, limitMs: LIMIT_MS, ask })
}

/** Returns the pages of the model list up to the first that Codex does not answer. */
async function readPages(codex: CodexServer): Promise<Record<string, unknown>[]> {
  const pages: Record<string, unknown>[] = []
  let request = {}
  while (pages.length < MAX_PAGES) {
    const page = await codex.ask('model/list', request).catch(() => undefined)
    if (!page) break
    pages.push(page)
    if (typeof page.nextCursor !== 'string' || !page.nextCursor) break
    request = { cursor: page.nextCursor }
  }
  return pages
}

/**
 * Whether Codex has fetched its list anew. It does so after its start for a ChatGPT
 * account, and notes the time in a file.
 */
async function isRenewed(codex: CodexServer, { home, startedAt }: CodexFacts): Promise<boolean> {
  const { account } = await codex.ask('account/read', {}).catch(() => ({ account: undefined }))
  if (!isRecord(account) || account.type !== 'chatgpt') return false
  const folder = home ?? codexEnvironment().CODEX_HOME ?? join(homedir(), '.codex')
  const file = join(folder, 'models_cache.json')
  const deadline = Date.now() + REFRESH_WITHIN_MS
  while (!codex.hasEnded) {
    if ((await fetchTime(file)) >= startedAt) return true
    if (Date.now() >= deadline) return false
    await pause(LOOK_EVERY_MS)
  }
  return false
}

async function fetchTime(file: string): Promise<number> {
  const document = parseLine(await files.readText(file).catch(() => ''))
  return Date.parse(String(document?.fetched_at)) || 0
}
