/*
 * Shows the settings of one installed coding agent: its status, its model, the traits that can be
 * set and the place of its program. One status check feeds them all: its answer goes to the status
 * row, gives the program row the path that was found, and decides whether a first Codex model may
 * be stored. Both the Refresh button and a changed program path start that same check again.
 */
import { RefreshCw } from 'lucide-react'
import { useEffect } from 'react'
import { AGENT_NAMES, type AgentCliStatus, type AiCliProvider } from '../../../shared/ai/cli-agents'
import { storedOption, useAgentTraits, type ModelTrait } from '../../ai/models/agent-traits'
import { ModelField } from '../../ai/models/model-picker'
import { useModels } from '../../ai/models/model-lists'
import { useSaving } from '../../store/use-saving'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { Dot } from '../../ui/dot'
import { Field } from '../../ui/field'
import { ChoiceRow } from '../setting-rows'
import { openExternal } from '../updates/open-external'
import { AgentProgramRow } from './agent-program-row'
import { describeAgentStatus, useAgentStatus } from './agent-status'

/**
 * Typed as a Record over the providers, so a new provider without a guide does not compile.
 */
const INSTALL_GUIDES: Record<AiCliProvider, string> = {
  codex: 'https://developers.openai.com/codex/cli',
  'claude-code': 'https://code.claude.com/docs/en/setup',
}

/**
 * A coding agent that the user has installed. Pass the provider as its `key`, too, so that no state of
 * another agent stays.
 */
export function AgentRows({ provider }: { provider: AiCliProvider }) {
  const { status, isChecking, check } = useAgentStatus(provider)
  // Either trait may be absent, and its row is then left out.
  const traits = useAgentTraits()
  const name = AGENT_NAMES[provider]
  // Called for every provider, since hooks must not be called conditionally; it does nothing
  // unless Codex is the chosen one.
  useFirstCodexModel(status)
  return (
    <>
      <StatusRow
        provider={provider}
        status={status}
        isChecking={isChecking}
        onCheck={() => void check()}
      />
      <Field
        layout="row"
        label="Model"
        hint={
          provider === 'codex'
            ? `The models ${name} offers for your plan. Type a name to use one that is not listed.`
            : `Ketrel's model list for the ${name} you have installed. Type a name to use one that is not listed.`
        }
      >
        {(control) => <ModelField {...control} />}
      </Field>
      {traits?.effort && (
        <TraitRow
          label="Reasoning"
          hint="How much the model thinks before it answers. Higher is slower and uses more of your plan."
          trait={traits.effort}
        />
      )}
      {traits?.speed && (
        <TraitRow
          label="Speed"
          hint="Fast answers sooner and uses more of your plan."
          trait={traits.speed}
        />
      )}
      <AgentProgramRow
        provider={provider}
        foundPath={status?.path}
        onChanged={() => void check()}
      />
    </>
  )
}

interface StatusRowProps {
  provider: AiCliProvider
  /**
   * Undefined until the first answer. During a later check the former answer stays, which is why
   * `isChecking` is passed separately.
   */
  status: AgentCliStatus | undefined
  isChecking: boolean
  onCheck: () => void
}

function StatusRow({ provider, status, isChecking, onCheck }: StatusRowProps) {
  // An undefined status gives a text as well, so the row is there from the start. The install
  // button compares with `false` exactly and therefore stays away until an answer says that the
  // agent is missing.
  const { tone, text } = describeAgentStatus(status)
  return (
    <Field layout="row" label="Status">
      {() => (
        <div className="flex min-w-0 flex-wrap items-center gap-2">
          <span role="status" className="flex min-w-0 items-baseline gap-1.5 select-text">
            <Dot tone={tone} />
            <span className="wrap-anywhere">{text}</span>
          </span>
          {status?.installed && status.version && (
            <span className="text-12 text-fg-2">v{status.version}</span>
          )}
          <Button type="button" variant="ghost" size="sm" disabled={isChecking} onClick={onCheck}>
            <RefreshCw className={cn(isChecking && 'animate-spin')} /> Refresh
          </Button>
          {status?.installed === false && (
            <Button type="button" size="sm" onClick={() => openExternal(INSTALL_GUIDES[provider])}>
              How to install {AGENT_NAMES[provider]}
            </Button>
          )}
        </div>
      )}
    </Field>
  )
}

/**
 * One choice for a trait, with its default marked: an option labelled "Medium" that is the default
 * reads "Medium (default)". The mark is only in the label; the value stays the option's id.
 */
function TraitRow({ label, hint, trait }: { label: string; hint: string; trait: ModelTrait }) {
  const [error, saving] = useSaving()
  return (
    <ChoiceRow
      label={label}
      hint={hint}
      error={error}
      value={trait.value}
      options={trait.options.map((option) => ({
        value: option.id,
        label: option.isDefault ? `${option.label} (default)` : option.label,
      }))}
      onChange={(id) => {
        const { updateSettings } = useSession.getState()
        // The picked id passes through storedOption first, as what is stored may differ from what
        // is shown. The key is computed from the trait, so one component serves both reasoning and
        // speed.
        void saving(updateSettings({ [trait.setting]: storedOption(trait, id) }))
      }}
    />
  )
}

/** Chooses Codex's default model until the user chooses one, since Codex cannot run without. */
function useFirstCodexModel(status: AgentCliStatus | undefined): void {
  const models = useModels()
  // A name made only of blanks counts as missing. With another provider this is false, whatever
  // the Codex setting holds.
  const isMissing = useSession(
    ({ settings }) => settings.aiProvider === 'codex' && settings.aiCodexModel.trim() === '',
  )
  // The model marked as default, else the first of the list, or undefined while the list is empty.
  const first = models.find(({ isDefault }) => isDefault) ?? models[0]
  // Stays undefined until the agent is known to be signed in. With an empty setting, a signed-in
  // status and a list whose default has the id "a", this is "a".
  const aiCodexModel = isMissing && status?.signedIn ? first?.id : undefined
  // Depends on the id, not on the list, so a reloaded list with the same default does not store it
  // twice. Once it is stored, `isMissing` turns false, the id becomes undefined and the effect has
  // nothing left to do.
  useEffect(() => {
    if (aiCodexModel) void useSession.getState().updateSettings({ aiCodexModel })
  }, [aiCodexModel])
}
