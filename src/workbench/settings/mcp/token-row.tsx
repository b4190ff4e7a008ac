/*
 * Shows the token, masked or plain, with buttons to reveal, copy and regenerate it. Whether it is
 * shown belongs to the parent, while the confirmation and the last failure are kept here.
 * Regenerating runs only after the dialog is confirmed, because clients set up with the old token
 * lose access. The new token comes back through the token prop.
 */
import { Eye, EyeOff } from 'lucide-react'
import { useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { Button } from '../../ui/button'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { Field } from '../../ui/field'
import { IconButton } from '../../ui/icon-button'
import { CopyTextButton } from './copy-text-button'

/**
 * The fixed length says nothing about the length of the real token.
 */
export const MASKED_TOKEN = '•'.repeat(24)

export interface TokenRowProps {
  token: string
  isShown: boolean
  onShow: (isShown: boolean) => void
  /**
   * Must reject on failure, as that is the only way this row learns of it.
   */
  onRegenerate: () => Promise<void>
}

export function TokenRow({ token, isShown, onShow, onRegenerate }: TokenRowProps) {
  const [isAsking, setAsking] = useState(false)
  const [problem, setProblem] = useState<string>()

  async function regenerate(): Promise<void> {
    // Clears the message of an earlier attempt, so that it doesn't stand beside a new token.
    setProblem(undefined)
    try {
      await onRegenerate()
    } catch (error) {
      // Catching here matters because the dialog doesn't wait for the promise, so a rejection
      // would go unhandled.
      setProblem(`There is no new token, and the old one still works. ${errorText(error)}`)
    }
  }

  return (
    <Field layout="row" label="Token" error={problem}>
      {({ id }) => (
        <>
          <output id={id} className="min-w-0 flex-1 truncate font-mono select-text">
            {isShown ? token : MASKED_TOKEN}
          </output>
          <IconButton
            variant="plain"
            label={isShown ? 'Hide token' : 'Show token'}
            onClick={() => onShow(!isShown)}
          >
            {isShown ? <EyeOff /> : <Eye />}
          </IconButton>
          <CopyTextButton text={token} />
          <Button type="button" size="sm" onClick={() => setAsking(true)}>
            Regenerate
          </Button>
          <ConfirmDialog
            open={isAsking}
            onOpenChange={setAsking}
            title="Regenerate the token?"
            description="Clients using the old token will stop working."
            confirmLabel="Regenerate"
            onConfirm={() => void regenerate()}
          />
        </>
      )}
    </Field>
  )
}
