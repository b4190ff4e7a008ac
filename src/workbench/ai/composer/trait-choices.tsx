/*
 * Offers an agent's reasoning and speed options as menu rows and stores what is picked in the
 * settings. TraitsChip puts the rows behind its own button, and MoreControls shows the same
 * TraitChoices where that chip is hidden. Nothing here keeps state: a click writes to the session
 * store, and the tick follows the traits passed in.
 */
import { Brain, ChevronDown } from 'lucide-react'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { MenuSeparator } from '../../ui/menu'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { storedOption, type AgentTraits, type ModelTrait } from '../models/agent-traits'
import { ChoiceGroup, ChoiceItem, ChoiceMenu } from './choice-menu'

/** How much a coding agent thinks, and how soon it answers. */
export function TraitsChip({ traits }: { traits: AgentTraits }) {
  const label = `Reasoning and speed: ${traits.label}`
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          aria-label={`${label}. Change`}
          title={label}
          className="max-w-40 min-w-0 shrink-[0.4] gap-1 px-1.5 @max-[240px]/controls:hidden"
        >
          <Brain />
          <span className="truncate">{traits.label}</span>
          <ChevronDown className="size-3 @max-[380px]/controls:hidden" />
        </Button>
      </PopoverTrigger>
      <ChoiceMenu aria-label="Reasoning and speed" className="w-59">
        <TraitChoices traits={traits} />
      </ChoiceMenu>
    </Popover>
  )
}

/**
 * Either trait can be missing. Its group is then left out, and the separator appears only between
 * two groups.
 */
export function TraitChoices({ traits: { effort, speed } }: { traits: AgentTraits }) {
  return (
    <>
      {effort && <TraitGroup label="Reasoning" trait={effort} />}
      {effort && speed && <MenuSeparator />}
      {speed && <TraitGroup label="Speed" trait={speed} />}
    </>
  )
}

/**
 * The rows do not set staysOpen, unlike those for views and row data.
 */
function TraitGroup({ label, trait }: { label: string; trait: ModelTrait }) {
  return (
    <ChoiceGroup label={label}>
      {trait.options.map((option) => (
        <ChoiceItem
          key={option.id}
          label={option.label}
          detail={option.description}
          isDefault={option.isDefault}
          isChosen={option.id === trait.value}
          onChoose={() => {
            const { updateSettings } = useSession.getState()
            // The trait itself names the setting to write, so one group serves both reasoning and
            // speed. The id goes through storedOption first and is not stored directly.
            void updateSettings({ [trait.setting]: storedOption(trait, option.id) })
          }}
        />
      ))}
    </ChoiceGroup>
  )
}
