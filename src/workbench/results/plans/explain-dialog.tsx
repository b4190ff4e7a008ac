import { Check, Copy, Sparkles } from 'lucide-react'
import { useState } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { lazyNamed } from '../../ui/lazy-named'
import { Spinner } from '../../ui/spinner'
import { StatTile } from '../../ui/stat-tile'
import { useCopied } from '../../ui/use-copied'
import { planTimeText } from '../../store/plans/plan-node'
import { NoticeList } from '../notice-list'
import { PlanTree } from './plan-tree'
import type { ShownPlan } from '../../store/plans/read-plan'
import type { ExplainTarget } from '../../store/plans/request-plan'
import { explainedWrites, useExplain } from '../../store/plans/use-explain'

const ExplainPlanAi = lazyNamed(() => import('../../ai/tasks/explain-plan-ai'), 'ExplainPlanAi')

/** How the server would run a statement and, on request, how it did. */
export function ExplainDialog({ target }: { target: ExplainTarget }) {
  const { plan, error, notices, running, analyze, close } = useExplain()
  const writes = useSession((session) => explainedWrites(target, session))
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  const canAnalyze = useSession(
    (session) => engineCaps(session.activeConfig?.engine).explainAnalyze,
  )
  const shown = useShownError()
  const [asksAi, setAsksAi] = useState(false)
  const steps = plan?.kind === 'steps' ? plan : undefined
  const analyzed = steps?.analyzed === true
  const isRefused = writes && isReadOnly

  return (
    <Dialog open onOpenChange={close}>
      <DialogContent
        className="flex max-w-224 flex-col gap-0 overflow-hidden p-0"
        {...(analyzed && { 'aria-describedby': undefined })}
      >
        <DialogHeader className="px-5 pt-5 pb-3">
          <DialogTitle className="flex items-center gap-2">
            {analyzed ? 'Query plan with timing' : 'Query plan'}
            {running && <Spinner aria-label="Loading" className="text-fg-2" />}
          </DialogTitle>
          {!analyzed && (
            <DialogDescription>
              {running === 'analysis'
                ? 'Running the statement for timing. Its changes are rolled back. Close to cancel.'
                : subtitle(writes, canAnalyze)}
            </DialogDescription>
          )}
        </DialogHeader>
        <div className="flex max-h-[68vh] min-h-24 flex-col gap-3 overflow-y-auto px-5 pb-4">
          {error && (
            <CodeBlock role="alert" className="shrink-0 bg-box-danger text-danger-text">
              {shown(error)}
            </CodeBlock>
          )}
          {notices.length > 0 && (
            <div className="shrink-0 select-text">
              <NoticeList notices={notices} />
            </div>
          )}
          {plan?.kind === 'text' && (
            <CodeBlock className="shrink-0 overflow-x-auto whitespace-pre">{plan.text}</CodeBlock>
          )}
          {steps && (
            <>
              {analyzed && <Timings {...steps} />}
              <PlanTree key={String(analyzed)} root={steps.root} />
            </>
          )}
          {plan && asksAi && (
            <ExplainPlanAi
              key={String(analyzed)}
              sql={target.sql}
              plan={plan}
              closeDialog={close}
            />
          )}
        </div>
        <footer className="flex shrink-0 items-center gap-2 border-t border-line px-5 py-3">
          <CopyPlanButton plan={plan} />
          <Button
            type="button"
            variant="ghost"
            disabled={!plan || asksAi}
            title="Plain-English walk-through of this plan, with index suggestions"
            onClick={() => setAsksAi(true)}
          >
            <Sparkles /> Explain with AI
          </Button>
          <span className="flex-1" />
          {canAnalyze && !analyzed && (
            <Button
              type="button"
              variant="primary"
              disabled={running !== null || isRefused}
              title={
                isRefused
                  ? 'Read-only connection'
                  : 'Execute the statement (rolled back) and show real timings'
              }
              onClick={() => void analyze()}
            >
              Run with ANALYZE
            </Button>
          )}
          <Button type="button" onClick={close}>
            Close
          </Button>
        </footer>
      </DialogContent>
    </Dialog>
  )
}

function subtitle(writes: boolean, canAnalyze: boolean): string {
  if (!canAnalyze) return 'Estimated plan.' // there is no ANALYZE for this engine
  return writes
    ? 'Estimated plan. Running with ANALYZE executes this statement inside a transaction that is rolled back.'
    : 'Estimated plan. Run with ANALYZE to execute the query and see real timings.'
}

function Timings({ planningMs, executionMs }: Extract<ShownPlan, { kind: 'steps' }>) {
  return (
    <div className="grid shrink-0 grid-cols-3 gap-2">
      <StatTile label="Planning" value={planTimeText(planningMs)} />
      <StatTile label="Execution" value={planTimeText(executionMs)} />
      <StatTile label="Total" value={planTimeText((planningMs ?? 0) + (executionMs ?? 0))} />
    </div>
  )
}

function CopyPlanButton({ plan }: { plan: ShownPlan | null }) {
  const isText = plan?.kind === 'text'
  const text = isText ? plan.text : JSON.stringify(plan?.payload, null, 2)
  const [isCopied, copyNow] = useCopied(() => navigator.clipboard.writeText(text))
  return (
    <Button
      type="button"
      variant="ghost"
      disabled={!plan}
      title={isText ? 'Copy the plan as text' : 'Copy the plan as JSON'}
      className="-ml-3" // aligns its text with the plan
      onClick={copyNow}
    >
      {isCopied ? <Check /> : <Copy />} {isText ? 'Copy text' : 'Copy JSON'}
    </Button>
  )
}
