/*
 * Keeps a URL and the form in step in both directions. As long as nothing is typed, the field
 * shows the URL made from the form; typed text is held apart and goes into the form on Enter or
 * when the focus leaves.
 */
import { useState } from 'react'
import { FieldError } from '../ui/field-error'
import { Hint } from '../ui/hint'
import { Input } from '../ui/input'
import { errorText } from '../../shared/errors/error-text'
import { CopyButton } from '../ui/copy-button'
import { filledFromUrl } from './fill-from-url'
import { formatConnectionUrl } from './format-connection-url'
import { useFormView } from './form-view'
import { connectionFromForm } from './read-connection-form'
import { changeForm } from './use-connection-editor'

/** The form as a URL, never with the password; one typed here fills in the form. */
export function ConnectionUrlField() {
  const { form } = useFormView()
  const url = formatConnectionUrl(connectionFromForm(form))
  // Null means that nothing is being typed and the form's URL is shown. An empty text is
  // different: the user has cleared the field.
  const [typed, setTyped] = useState<string | null>(null)
  const [problem, setProblem] = useState<string | null>(null)

  // Without typed text it does nothing, so merely visiting the field leaves the form alone, as
  // does the blur that follows an Enter.
  function take() {
    if (typed === null) return
    try {
      if (typed.trim()) {
        // Read before the form is touched: if the URL cannot be read, the error skips changeForm
        // and the form stays as it was.
        const filled = filledFromUrl(form, typed)
        changeForm(() => filled)
      }
      // Also reached for a blank text, which brings back the form's URL without changing anything.
      setTyped(null)
      setProblem(null)
    } catch (error) {
      // The typed text is kept, so the user can correct it beside the message.
      setProblem(errorText(error))
    }
  }

  return (
    <section className="flex w-full max-w-143 shrink-0 flex-col gap-1">
      <div className="flex h-6.5 items-center justify-between">
        <label htmlFor="conn-url" className="font-semibold">
          Connection URL
        </label>
        {url && <CopyButton text={url} label="Copy URL" copied="Copied without the password" />}
      </div>
      <Input
        id="conn-url"
        value={typed ?? url}
        aria-invalid={problem !== null || undefined}
        aria-describedby="conn-url-note"
        autoComplete="off"
        spellCheck={false}
        className="font-mono text-12"
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => setTyped(target.value)}
        onPaste={() => setTyped(null)} // the form takes a pasted URL
        onBlur={take}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || typed === null) return
          event.preventDefault() // the first Enter fills in the form, the next one connects
          take()
        }}
      />
      {problem === null ? (
        <Hint id="conn-url-note">Paste a URL anywhere here to fill in the form.</Hint>
      ) : (
        <FieldError id="conn-url-note">{problem}</FieldError>
      )}
    </section>
  )
}
