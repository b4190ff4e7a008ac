/*
 * Takes an OpenRouter key and the model to use. A key flows one way only: it is typed, stored by
 * updateSettings, and afterwards known here just as a flag in the settings that says one exists.
 */
import { useState } from 'react'
import { ModelField } from '../../ai/models/model-picker'
import { useSaving } from '../../store/use-saving'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Field } from '../../ui/field'
import { DebouncedSettingsInput } from '../debounced-settings-input'

export function OpenRouterRows() {
  return (
    <>
      <KeyRow />
      <Field
        layout="row"
        label="Model"
        hint="The live OpenRouter list, newest first. To use one that is not listed, type its id in the search, e.g. anthropic/claude-sonnet-5.5."
      >
        {(control) => <ModelField {...control} />}
      </Field>
    </>
  )
}

/** The page never sees a stored key: the field is for a new one. */
function KeyRow() {
  // Either flag is enough to offer the removal. The comparison with `true` treats an absent flag
  // as no key.
  const hasKey = useSession(
    ({ settings }) => settings.hasOpenrouterApiKey === true || settings.hasClaudeApiKey === true,
  )
  const [error, saving] = useSaving()
  // Serves as the `key` of the input. Its `value` is the same before and after a removal, so
  // nothing but a new key would make it drop a text that was typed.
  const [removals, setRemovals] = useState(0)

  async function removeKey(): Promise<void> {
    await useSession.getState().clearAiApiKey()
    // Counted only after the stored key has been cleared, so the field is not emptied if that
    // fails.
    setRemovals(removals + 1)
  }

  return (
    <Field
      layout="row"
      label="OpenRouter API key"
      error={error}
      hint={`Bring your own key — encrypted with the OS keychain and never shown again. One key gives access to Claude, GPT, Gemini, Qwen and more. The schema is sent as a system prompt (see below). Row data is only sent when you choose "Let the AI read rows" for a connection, below the assistant's message box (off by default); tool results are capped by rows and bytes.`}
    >
      {(control) => (
        <>
          <DebouncedSettingsInput
            key={removals}
            {...control}
            type="password"
            value=""
            placeholder={hasKey ? 'Saved — paste a new key to replace' : 'sk-or-…'}
            onCommit={(openrouterApiKey) =>
              saving(useSession.getState().updateSettings({ openrouterApiKey }))
            }
          />
          {hasKey && (
            <Button
              type="button"
              size="sm"
              aria-label="Remove saved API key"
              onClick={() => void removeKey()}
            >
              Remove key
            </Button>
          )}
        </>
      )}
    </Field>
  )
}
