import { CircleAlert } from 'lucide-react'
import { CodeBlock } from '../ui/code-block'
import { errMessage } from './err-message'

/** Takes the result's place when a run failed. */
export function QueryErrorPanel({
  message,
  title = 'Query failed',
}: {
  message: string
  title?: string
}) {
  return (
    <div role="alert" className="min-h-0 flex-1 overflow-auto p-4">
      <p className="flex items-center gap-1.5 pb-2 font-semibold">
        <CircleAlert className="text-danger-text" />
        {title}
      </p>
      <CodeBlock>{errMessage(message)}</CodeBlock>
    </div>
  )
}
