/*
 * Draws two triggers for the same model popover: a small ghost button whose label can truncate,
 * and a full-width one styled as a form field. Both read the chosen model through one hook, which
 * joins the session's settings with the loaded list, so label and mark follow a change in either.
 * They differ in who holds the open state: the button gets it from its caller, the field keeps its
 * own. Choosing is left to the popover; nothing here writes settings.
 */
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { AGENT_NAMES, type AiCliProvider } from '../../../shared/ai/cli-agents'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import type { AiProvider, SettingsShape } from '../../../shared/settings/settings-shape'
import { useModels } from './model-lists'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import type { FieldControl } from '../../ui/field'
import { fieldLook } from '../../ui/field-look'
import { currentModel, isAgent } from './current-model'
import { shortModelName } from './model-texts'
import { PickerPopover } from './picker-popover'
import { VendorMark } from './vendor-mark'

export interface ModelPickerProps {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  hasImages: boolean // some wait to be sent
}

/** Shows the model that answers, and lets the user change it. In a narrow panel its icons are left out. */
export function ModelPicker(picker: ModelPickerProps) {
  const { model, label, provider } = useChosenModel()
  // Set for coding agents only. For another provider it is false, which adds no class, so the mark
  // and the chevron stay at each width.
  const dense = isAgent(provider) && '@max-[380px]/controls:hidden'
  return (
    <PickerPopover side="top" {...picker}>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        aria-label={`Model: ${label}. Change model`}
        className="min-w-0 shrink px-1.5"
      >
        <ModelMark className={cn(dense)} />
        <span title={label} className="min-w-0 truncate">
          {isAgent(provider) && model ? shortModelName(model) : label}
        </span>
        <ChevronDown className={cn('size-3', dense)} />
      </Button>
    </PickerPopover>
  )
}

/** Shows the model and lets the user change it, as a field of a form. */
export function ModelField({ 'aria-describedby': note, id }: Partial<FieldControl>) {
  // The form has no say in when the popover opens, so the state lives here and starts closed.
  const [isOpen, setOpen] = useState(false)
  const { model, label } = useChosenModel()
  return (
    <PickerPopover side="bottom" isOpen={isOpen} onOpenChange={setOpen}>
      <button
        id={id}
        type="button"
        aria-label={`Model: ${label}. Change model`}
        aria-describedby={note}
        className={cn(fieldLook, 'flex h-6.5 w-full min-w-0 items-center gap-1.5 px-2 text-left')}
      >
        <ModelMark />
        <span className="min-w-0 truncate">{label}</span>
        {model && model.id !== model.name && (
          <span className="min-w-0 flex-1 truncate font-mono text-11 text-fg-2">{model.id}</span>
        )}
        <ChevronDown className="ml-auto size-3 text-fg-2" />
      </button>
    </PickerPopover>
  )
}

/**
 * The Record type makes this complete: a new agent in AiCliProvider does not compile until it has
 * a vendor here.
 */
const AGENT_VENDORS: Record<AiCliProvider, string> = {
  codex: 'openai',
  'claude-code': 'anthropic',
}

function ModelMark({ className }: { className?: string }) {
  // Reads the choice itself, so a trigger passes only a class. The model may be undefined, hence
  // the fallback for its name.
  const { model, provider } = useChosenModel()
  return (
    <VendorMark
      vendor={vendorOf(provider, model)}
      name={model?.vendorName ?? ''}
      modelName={model?.name}
      className={className}
    />
  )
}

/**
 * Returns the vendor whose logo is shown. A coding agent uses the models of its maker, and a local model may
 * not be in the list.
 */
function vendorOf(provider: AiProvider, model: AiModelSchema | undefined): string {
  // Comes before the look at the model, so 'claude-code' gives 'anthropic' even while its model is
  // unknown.
  if (isAgent(provider)) return AGENT_VENDORS[provider]
  if (!model) return ''
  return provider === 'local' ? 'local' : model.vendor
}

/**
 * The one source for both triggers and the mark, so they cannot disagree. The model is undefined
 * when the settings match none, but the label is a readable text even then.
 */
function useChosenModel() {
  const settings = useSession((session) => session.settings)
  const model = currentModel(settings, useModels())
  return { model, label: modelLabel(settings, model), provider: settings.aiProvider }
}

function modelLabel({ aiProvider }: SettingsShape, model: AiModelSchema | undefined): string {
  // Without a model, an agent can still answer with its default, so only the other providers ask
  // the user to choose.
  if (!isAgent(aiProvider)) return model?.name ?? 'Choose a model'
  return `${AGENT_NAMES[aiProvider]} · ${model?.name ?? 'default model'}`
}
