/*
 * Takes the address of a model server on this computer and the name of one of its models. The
 * address is stored by itself through DebouncedSettingsInput.
 */
import { ModelField } from '../../ai/models/model-picker'
import { Field } from '../../ui/field'
import { DebouncedSettingsInput } from '../debounced-settings-input'
import { useSetting } from '../use-setting'

/** A model server on this computer. */
export function LocalRows() {
  // `change` serves directly as `onCommit`, so it has to resolve to null or to the reason for a
  // failure; `error` appears under the field.
  const { value, change, error } = useSetting('aiLocalUrl')
  return (
    <>
      <Field
        layout="row"
        label="Server URL"
        error={error}
        hint="Ollama: http://127.0.0.1:11434/v1. LM Studio: http://127.0.0.1:1234/v1. Only localhost addresses are accepted."
      >
        {(control) => (
          <DebouncedSettingsInput
            {...control}
            value={value}
            placeholder="http://127.0.0.1:11434/v1"
            onCommit={change}
          />
        )}
      </Field>
      <Field
        layout="row"
        label="Model"
        hint="The models your server has loaded. Type a name, e.g. llama3.1 or qwen2.5, to use one that is not listed. Pick one that supports tool calling for the agent."
      >
        {(control) => <ModelField {...control} />}
      </Field>
    </>
  )
}
