/*
 * Draws an alert in the space a result would take: a title beside an icon and, below it, the
 * message, which goes through errMessage first and then through the function from useShownError.
 */
import { CircleAlert } from 'lucide-react'
import { useShownError } from '../store/presentation/use-shown-error'
import { CodeBlock } from '../ui/code-block'
import { errMessage } from './err-message'

/** Shows why a run failed, in place of its result. */
export function QueryErrorPanel({
  message,
  title = 'Query failed',
}: {
  message: string
  title?: string
}) {
  const shown = useShownError()
  return (
    <div role="alert" className="min-h-0 flex-1 overflow-auto p-4">
      <p className="flex items-center gap-1.5 pb-2 font-semibold">
        <CircleAlert className="text-danger-text" />
        {title}
      </p>
      <CodeBlock>{shown(errMessage(message))}</CodeBlock>
    </div>
  )
}
