/*
 * Asks for the password of one profile and passes it to connectWithPassword. The typed text lives
 * only in this component's state until then. Cancelling or dismissing the dialog clears the
 * question in the store, while submitting does not clear it here.
 */
import { useState, type FormEvent } from 'react'
import type { WorkspaceProfileView } from '../../../shared/workspace/workspace-files'
import { usePresenting } from '../../store/presentation/use-presenting'
import { connectWithPassword } from '../../store/workspace/connect-profile'
import { ask } from '../../store/workspace/use-workspace'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'

export function PasswordDialog({
  profile,
  wasRejected,
}: {
  profile: WorkspaceProfileView
  /**
   * Shows the rejection only while the field is empty, so the message goes with the first
   * character typed and comes back if the field is cleared.
   */
  wasRejected: boolean
}) {
  const [password, setPassword] = useState('')
  // While presenting, dots stand in for the profile's summary. The name in the title stays
  // readable.
  const presenting = usePresenting()

  function connect(event: FormEvent) {
    event.preventDefault()
    // The password goes on as typed: it is not trimmed, since spaces may belong to it, and an
    // empty one is allowed, as the placeholder says.
    void connectWithPassword(profile, password)
  }

  return (
    <Dialog open onOpenChange={() => ask(null)}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle>Password for {profile.name}</DialogTitle>
          <DialogDescription className="wrap-anywhere">
            {presenting ? '•••' : profile.summary}. It is kept in your OS keychain for this
            workspace and is never written to the workspace folder.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={connect} className="flex flex-col gap-4">
          <Field
            label="Password"
            error={wasRejected && password === '' && 'The password was rejected. Type it again.'}
          >
            {(control) => (
              <Input
                {...control}
                type="password"
                autoComplete="off"
                value={password}
                placeholder="Leave empty to connect without a password"
                onChange={({ target }) => setPassword(target.value)}
              />
            )}
          </Field>
          <DialogFooter>
            <Button type="button" onClick={() => ask(null)}>
              Cancel
            </Button>
            <Button type="submit" variant="primary">
              Connect
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
