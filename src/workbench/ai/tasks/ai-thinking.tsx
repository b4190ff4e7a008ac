/*
 * Shows a spinner beside a text, which role="status" announces without interrupting.
 */
import { Spinner } from '../../ui/spinner'

export function AiThinking({ children }: { children: string }) {
  return (
    <p role="status" className="flex items-center gap-1.5 text-fg-2">
      <Spinner />
      {children}
    </p>
  )
}
