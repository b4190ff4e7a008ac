/*
 * Builds the settings of the assistant: the choice of a provider, the rows that this provider
 * needs, and what the assistant may see and do by itself. The stored `aiProvider` drives the upper
 * half: choosing another one changes the setting, which swaps both the hint and the rows below it.
 * The two switches underneath stay the same for all providers.
 */
import { AGENT_NAMES } from '../../../shared/ai/cli-agents'
import type { AiProvider } from '../../../shared/settings/settings-shape'
import { useSession } from '../../store/use-session'
import type { ChoiceOption } from '../choice'
import { CheckRow, Rows, SettingCheck, SettingChoice, SubHeading } from '../setting-rows'
import { useSetting } from '../use-setting'
import { AgentRows } from './agent-rows'
import { LocalRows } from './local-rows'
import { OpenRouterRows } from './openrouter-rows'

/** Chooses who answers the assistant's questions, and what data they get. */
export function AiSection() {
  const provider = useSession((session) => session.settings.aiProvider)
  return (
    <>
      <Rows>
        <SettingChoice
          setting="aiProvider"
          label="Provider"
          hint={providerHints[provider]}
          options={PROVIDERS}
        />
        <ProviderRows provider={provider} />
      </Rows>
      <SubHeading>What it may do</SubHeading>
      <Rows>
        <SchemaCheck />
        <SettingCheck
          setting="aiAutoApplyViews"
          caption="Agent"
          hint="When the agent shows a table with new columns, sort, filters or page size, apply it at once (with Undo). Running queries and changing data always ask first."
        >
          Apply view changes without asking
        </SettingCheck>
      </Rows>
    </>
  )
}

/**
 * Has a case for each provider and no default, so the return type shows up a provider that was
 * added without rows.
 */
function ProviderRows({ provider }: { provider: AiProvider }) {
  switch (provider) {
    case 'openrouter':
      return <OpenRouterRows />
    case 'local':
      return <LocalRows />
    case 'codex':
    case 'claude-code':
      // The `key` makes React build the rows anew when the user goes from one agent to the other;
      // both cases return the same component, which would otherwise keep the status of the former
      // agent.
      return <AgentRows key={provider} provider={provider} />
  }
}

const PROVIDERS: readonly ChoiceOption<AiProvider>[] = [
  { value: 'openrouter', label: 'OpenRouter' },
  { value: 'local', label: 'Local model' },
  { value: 'codex', label: AGENT_NAMES.codex },
  { value: 'claude-code', label: AGENT_NAMES['claude-code'] },
]

/**
 * Filled while the module loads. It may call agentHint, which stands further down, because
 * function declarations are hoisted.
 */
const providerHints: Record<AiProvider, string> = {
  openrouter:
    'OpenRouter reaches Claude, GPT, Gemini, Qwen and more with one key. Or run a model on this machine, or use the Codex or Claude Code you already have.',
  local: 'A model on this machine: no key, no account, and no data leaves your computer.',
  codex: agentHint(AGENT_NAMES.codex, 'ChatGPT'),
  'claude-code': agentHint(AGENT_NAMES['claude-code'], 'Claude'),
}

/**
 * `plan` is the name of the subscription: with "Codex" and "ChatGPT" the text speaks of the Codex
 * CLI and "your ChatGPT plan".
 */
function agentHint(name: string, plan: string): string {
  return `Uses the ${name} CLI on this computer and your ${plan} plan. Ketrel turns off its shell, file and web tools; it can only use Ketrel's tools. The schema and row-data switches below apply as they do for OpenRouter.`
}

/** The schema is sent unless the user has switched that off. */
function SchemaCheck() {
  // Compared with `false` below, so a setting that was never stored shows as ticked.
  const { value, change, error } = useSetting('aiSendSchema')
  return (
    <CheckRow
      caption="Schema context"
      checked={value !== false}
      onChange={change}
      error={error}
      hint="Included in the AI system prompt so answers fit your database. Production-tagged connections send it only after you enable AI access on that connection."
    >
      Send table / column names, sample Redis keys and cluster summaries
    </CheckRow>
  )
}
