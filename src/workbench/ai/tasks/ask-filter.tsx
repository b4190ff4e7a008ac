/*
 * Offers a popover in which the user describes a view of the active table and gets a suggestion
 * for it. AskFilter picks the tab, AskButton holds the open state and the typed text, and Ask
 * sends the request through useAiRun and shows one element for each state of the run. A finished
 * run hands its result to SuggestedView, whose onDone closes the popover and clears the text.
 */
import { Sparkles } from 'lucide-react'
import { useState, type SubmitEvent } from 'react'
import { isAiSchemaAllowed } from '../../../shared/ai/ai-sharing'
import { watchHand } from '../../base/hand-rests'
import { aiConfigured } from '../../store/ai/ai-configured'
import { providerLine } from '../../store/ai/describe-ai-sends'
import { askForView, type ViewSuggestion } from './ask-for-view'
import { useAiRun } from './use-ai-run'
import { useActiveTab } from '../../store/panes/use-active-tab'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { Hint } from '../../ui/hint'
import { Input } from '../../ui/input'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { AiKeyNotice } from './ai-key-notice'
import { AiThinking } from './ai-thinking'
import { SuggestedView } from './suggested-view'

/** Changes the view of a table as the user describes it. */
export function AskFilter() {
  const tab = useActiveTab()
  // The schema is only compared with undefined, so an empty one passes, while an empty table name
  // does not. The key remounts the button for another tab, so a request typed for one table does
  // not carry over to the next.
  return tab?.tableSchema !== undefined && tab.tableName ? (
    <AskButton key={tab.id} tab={tab} />
  ) : null
}

function AskButton({ tab }: { tab: WorkbenchTab }) {
  const [isOpen, setOpen] = useState(false)
  // Held outside the popover's content, so closing the popover does not clear it; only onDone
  // does.
  const [request, setRequest] = useState('')
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Describe the view you want in plain English: columns, sort, filters, rows"
          className="shrink-0"
        >
          <Sparkles /> Ask
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label="Ask for a view"
        className="flex w-115 max-w-[92vw] flex-col gap-3 p-3"
      >
        <Ask
          tab={tab}
          request={request}
          onRequest={setRequest}
          onDone={() => {
            setOpen(false)
            setRequest('')
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

interface AskProps {
  tab: WorkbenchTab
  request: string
  onRequest: (request: string) => void
  onDone: () => void
}

function Ask({ tab, request, onRequest, onDone }: AskProps) {
  const isConfigured = useSession((session) => aiConfigured(session.settings))
  const sharesNames = useSession(({ activeConfig, settings }) =>
    isAiSchemaAllowed(activeConfig?.id, settings),
  )
  const provider = useSession((session) => providerLine(session.settings))
  const { run, start } = useAiRun<ViewSuggestion>()
  // watchHand returns a function, and the state holds that function. The arrow is needed here and
  // in the setter, because React calls a function it is given and stores what it returns.
  const [handRests, setHandRests] = useState(() => watchHand()) // since asking
  const { state } = run
  const canAsk = request.trim() !== '' && state !== 'loading'

  function ask(event: SubmitEvent) {
    event.preventDefault()
    // Repeats the condition of the disabled button for submits from the form: blank text or a
    // running request starts nothing.
    if (!canAsk) return
    // Starts a new watch before the request, so that handRests covers only the time since this
    // question.
    setHandRests(() => watchHand())
    void start((signal) => askForView(request, tab, signal))
  }

  // These returns must stay below the hooks, which React needs in the same order at each render. A
  // missing setup is reported first, then the names that may not be shared, so the form appears
  // only when a request can be sent.
  if (!isConfigured) return <AiKeyNotice onLeave={onDone} />
  if (!sharesNames) return <p className="text-fg-2">{NAMES_NOT_SHARED}</p>
  return (
    <>
      <form className="flex gap-1.5" onSubmit={ask}>
        <Input
          value={request}
          placeholder="latest 10 orders, only id, total, created_at"
          aria-label="Describe the view"
          onChange={(event) => onRequest(event.target.value)}
        />
        <Button type="submit" size="sm" disabled={!canAsk} className="h-6.5">
          <Sparkles /> Ask
        </Button>
      </form>
      {state === 'idle' && <Hint>Sends the names of the columns, no rows · {provider}</Hint>}
      {state === 'loading' && <AiThinking>Working out the view…</AiThinking>}
      {state === 'failed' && <FieldError>{run.message}</FieldError>}
      {state === 'done' && (
        <SuggestedView
          tabId={tab.id}
          suggestion={run.result}
          takesFocus={handRests()} // else the user may be writing the next wish
          onDone={onDone}
        />
      )}
    </>
  )
}

const NAMES_NOT_SHARED =
  'Sharing schema names with the AI provider is off for this connection (Settings, AI), and the view ' +
  'assistant needs the column names.'
