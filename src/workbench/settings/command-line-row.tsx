/*
 * Shows whether the command-line tool is installed and installs it on demand. The status is asked
 * once when the row appears; a later install replaces it with its own answer, so nothing is asked
 * twice. The status also decides between a button and instructions to follow by hand.
 */
import { Terminal } from 'lucide-react'
import { useEffect, useState } from 'react'
import { errorText } from '../../shared/errors/error-text'
import type { LauncherStatus } from '../../shared/workspace/launch-action'
import { ipc } from '../base/ipc'
import { Button } from '../ui/button'
import { CodeBlock } from '../ui/code-block'
import { Field } from '../ui/field'

const COMMANDS =
  'Adds "ketrel open <url | file | folder>" and "ketrel import <file> --into <url> --table <name>" to your terminal.'

/** Puts the `ketrel` command where terminals find it. On Windows the user does that by hand. */
export function CommandLineRow() {
  const [status, setStatus] = useState<LauncherStatus>()
  const [isInstalling, setInstalling] = useState(false)
  const [error, setError] = useState<string>()
  useEffect(() => void ipc.cli.status().then(setStatus, () => {}), []) // without an answer, no row
  // Stands after the hooks, which have to run in the same order on every render.
  if (!status) return null

  async function install(): Promise<void> {
    setInstalling(true)
    setError(undefined)
    try {
      // The new status switches the label to "Reinstall" if it carries a path. If the call fails,
      // the former status stays and the error appears under the row.
      setStatus(await ipc.cli.install())
    } catch (error) {
      setError(errorText(error))
    } finally {
      setInstalling(false)
    }
  }

  // Instructions that are not null replace the button. A `message` takes the place of the usual
  // hint.
  const { instructions, installedAt, message } = status
  return (
    <Field layout="row" label="Command line" hint={message ?? COMMANDS} error={error}>
      {(control) =>
        instructions !== null ? (
          <CodeBlock className="min-w-0 flex-1">{instructions}</CodeBlock>
        ) : (
          <>
            <Button
              {...control}
              type="button"
              size="sm"
              disabled={isInstalling}
              onClick={() => void install()}
            >
              <Terminal /> {installedAt === null ? 'Install' : 'Reinstall'} command-line tool
            </Button>
            <span title={installedAt ?? undefined} className="min-w-0 truncate text-12 text-fg-2">
              {installedAt}
            </span>
          </>
        )
      }
    </Field>
  )
}
