// Which models do the coding agents offer, and what are they told of the user's choice? A good list is kept for
// some minutes, since asking an agent takes seconds.

import { AGENT_NAMES, type AiCliProvider } from '../../../../shared/ai/cli-agents'
import type { AiModelsResultSchema } from '../../../../shared/ai/model-list'
import type { ModelManifest } from '../../../../shared/ai/model-manifest'
import { errorText } from '../../../../shared/errors/error-text'
import type { AgentChoices } from '../agent-run'
import { claudeCodeFacts } from '../claude-code/claude-code-facts'
import { describeSilence } from '../describe-agent-end'
import { findAgent } from '../process/find-agent'
import type { AgentPlace } from '../process/run-agent-command'
import { claudeCodeModels } from './claude-code-models'
import { codexModels } from './codex-models'
import type { ManifestStore } from './manifest-store'
import { readCodexModels } from './read-codex-models'
import { claudeCodeChoices, codexChoices, type SavedChoices } from './run-choices'

const FRESH_FOR_MS = 5 * 60_000

export interface AgentProgram {
  readonly provider: AiCliProvider
  readonly chosenPath: string // empty to look for it
}

export class AgentModels {
  readonly #manifest: ManifestStore
  readonly #lists = new Map<string, AiModelsResultSchema>()

  constructor(manifest: ManifestStore) {
    this.#manifest = manifest
  }

  /** Never rejects: the answer says what went wrong. */
  async list(
    program: AgentProgram,
    { emptyFolder, refresh = false }: { emptyFolder: string; refresh?: boolean | undefined },
  ): Promise<AiModelsResultSchema> {
    const key = keyOf(program)
    const known = this.#lists.get(key)
    const age = known ? Date.now() - known.fetchedAt : Infinity
    if (known && !refresh && age >= 0 && age < FRESH_FOR_MS) return known
    const list = await this.#ask(program, emptyFolder)
    if (list.models.length > 0 && !list.error) this.#lists.set(key, list)
    return list
  }

  /** Returns the saved choices without those that the chosen model does not offer, as far as that is known. */
  async choicesFor(
    program: AgentProgram,
    saved: SavedChoices,
    emptyFolder: string,
  ): Promise<AgentChoices> {
    if (program.provider === 'codex') {
      return codexChoices(this.#lists.get(keyOf(program))?.models, saved)
    }
    const found = await findAgent(program.provider, program.chosenPath)
    const facts = found && (await claudeCodeFacts({ path: found.path, emptyFolder }))
    return claudeCodeChoices(await this.#manifest.current(), facts, saved)
  }

  async #ask(
    { provider, chosenPath }: AgentProgram,
    emptyFolder: string,
  ): Promise<AiModelsResultSchema> {
    const found = await findAgent(provider, chosenPath)
    if (!found) {
      return noModels(`${AGENT_NAMES[provider]} is not installed. Add it in Settings, AI.`)
    }
    const manifest = await this.#manifest.current()
    void this.#manifest.refresh() // for the next list
    const agent = { path: found.path, emptyFolder }
    return provider === 'codex' ? listCodex(agent, manifest) : listClaudeCode(agent, manifest)
  }
}

function keyOf({ provider, chosenPath }: AgentProgram): string {
  return `${provider}:${chosenPath}`
}

async function listClaudeCode(
  agent: AgentPlace,
  manifest: ModelManifest,
): Promise<AiModelsResultSchema> {
  const { version } = await claudeCodeFacts(agent)
  return {
    ...claudeCodeModels(manifest, version),
    fetchedAt: Date.now(),
    source: 'live',
    origin: { kind: 'ketrel-list', ...(version && { cliVersion: version }) },
    ...(!version && { error: 'Could not read the Claude Code version.' }),
  }
}

async function listCodex(
  { path, emptyFolder }: AgentPlace,
  manifest: ModelManifest,
): Promise<AiModelsResultSchema> {
  try {
    const { pages, version } = await readCodexModels(path, emptyFolder)
    const models = codexModels(pages, manifest)
    if (models.length === 0) {
      return noModels('Could not read the model list from Codex. Type a model name instead.')
    }
    const origin = { kind: 'codex', ...(version && { cliVersion: version }) } as const
    return { models, fetchedAt: Date.now(), source: 'live', origin }
  } catch (error) {
    return noModels(describeSilence('codex', errorText(error)))
  }
}

function noModels(error: string): AiModelsResultSchema {
  return { models: [], fetchedAt: 0, source: 'none', error }
}
