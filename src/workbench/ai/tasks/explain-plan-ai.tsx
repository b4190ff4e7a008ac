/*
 * Asks the assistant about a query plan when shown, then displays the explanation and any
 * suggested indexes, which can be copied or opened in an editor tab. askAboutPlan loads the
 * schema, builds the prompt, waits for the answer and parses it. useAiRun holds the outcome, and
 * its state picks what ExplainPlanAi shows: the waiting line, the error or the advice. Without a
 * configured assistant no question is sent, and a notice appears instead.
 */
import { FilePlus, Sparkles } from 'lucide-react'
import { useEffect, useEffectEvent, useRef } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { aiConfigured } from '../../store/ai/ai-configured'
import { putSqlInTab } from '../../store/ai/put-sql-in-tab'
import { explainPlanPrompt, readPlanAdvice, type IndexAdvice, type PlanAdvice } from './plan-advice'
import { runAiTask } from './run-ai-task'
import { schemaForTask } from '../../store/ai/schema-for-task'
import { useAiRun } from './use-ai-run'
import type { ShownPlan } from '../../store/plans/read-plan'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import { FieldError } from '../../ui/field-error'
import { AnswerText } from '../answer-text'
import { AiKeyNotice } from './ai-key-notice'
import { AiThinking } from './ai-thinking'
import { CopyButton } from '../../ui/copy-button'

export interface ExplainPlanAiProps {
  sql: string
  plan: ShownPlan
  closeDialog: () => void
}

/** Asks the assistant to explain the plan as soon as this is shown. A new plan needs a new `key`. */
export function ExplainPlanAi({ sql, plan, closeDialog }: ExplainPlanAiProps) {
  const isConfigured = useSession((session) => aiConfigured(session.settings))
  const { run, start } = useAiRun<PlanAdvice>()
  const section = useRef<HTMLElement>(null)
  // An effect event sees the current props and settings without being a dependency, so the effect
  // below can keep its empty list. Were sql or plan listed there, a change of either would send
  // another question.
  const ask = useEffectEvent(() => {
    if (isConfigured) void start((signal) => askAboutPlan(sql, plan, signal))
  })
  useEffect(() => {
    ask()
    section.current?.focus({ preventScroll: true }) // the arrow keys scroll on from here
  }, [])
  // Runs again at each change of state, since the section changes its height when the waiting line
  // gives way to the answer or an error.
  useEffect(() => {
    section.current?.scrollIntoView({ block: 'start' }) // its words come below the whole plan
  }, [run.state])

  return (
    <section
      ref={section}
      tabIndex={-1}
      aria-label="Plan explained"
      className="flex shrink-0 flex-col gap-3 border-t border-line pt-3 outline-none select-text"
    >
      <h3 className="flex items-center gap-1.5">
        <Sparkles className="text-fg-2" />
        <span className="font-semibold">Plan explained</span>
        <span className="text-fg-2">· suggestions only, nothing is run</span>
      </h3>
      {!isConfigured && <AiKeyNotice onLeave={closeDialog} />}
      {run.state === 'loading' && <AiThinking>Reading the plan…</AiThinking>}
      {run.state === 'failed' && <FieldError>{run.message}</FieldError>}
      {run.state === 'done' && <Explained advice={run.result} closeDialog={closeDialog} />}
    </section>
  )
}

async function askAboutPlan(
  sql: string,
  plan: ShownPlan,
  signal: AbortSignal,
): Promise<PlanAdvice> {
  // Must come before the state is read: a snapshot taken earlier could lack the columns that are
  // loaded during this wait. The signal goes to runAiTask alone, so cancelling does not stop the
  // schema from loading.
  const schema = await schemaForTask(useSession.getState, sql)
  const { activeConfig, schema: known } = useSession.getState()
  const prompt = explainPlanPrompt(sql, plan, known?.columns)
  const answer = await runAiTask({ task: 'explain-plan', prompt, schema, signal })
  return readPlanAdvice(answer, activeConfig?.engine)
}

function Explained({
  advice: { explanation, indexes },
  closeDialog,
}: {
  advice: PlanAdvice
  closeDialog: () => void
}) {
  // Changes the heading alone. The statements are shown as readPlanAdvice returned them.
  const isBuiltAside = useSession(
    (session) => engineCaps(session.activeConfig?.engine).concurrentIndexes,
  )
  return (
    <>
      {explanation ? (
        <AnswerText text={explanation} />
      ) : (
        <p>The assistant returned no explanation.</p>
      )}
      {indexes.length > 0 ? (
        <>
          <h4 className="font-semibold">
            Suggested indexes{isBuiltAside && ' (built without blocking writes)'}
          </h4>
          {indexes.map((index) => (
            <SuggestedIndex key={index.sql} index={index} closeDialog={closeDialog} />
          ))}
        </>
      ) : (
        <p className="text-fg-2">No index suggestions for this plan.</p>
      )}
    </>
  )
}

function SuggestedIndex({
  index: { sql, reason },
  closeDialog,
}: {
  index: IndexAdvice
  closeDialog: () => void
}) {
  // The semicolon is added once, so that the code block, the new tab and the clipboard all get the
  // same text.
  const statement = `${sql};`
  return (
    <div className="flex flex-col items-start gap-1.5">
      {reason && <p>{reason}</p>}
      <CodeBlock className="w-full">{statement}</CodeBlock>
      <div className="flex gap-1.5">
        <Button
          type="button"
          size="sm"
          title="Open in a new editor tab (does not run it)"
          onClick={() => {
            // The session is read at the click, not at render, so the tab is added to its current
            // state. The dialog closes after that; if opening the tab throws, it stays and the
            // suggestion remains in sight.
            putSqlInTab(useSession.getState(), statement)
            closeDialog()
          }}
        >
          <FilePlus /> Open in editor
        </Button>
        <CopyButton text={statement} />
      </div>
    </div>
  )
}
