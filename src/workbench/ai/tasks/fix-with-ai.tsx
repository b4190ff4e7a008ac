/*
 * Lets the user ask for a corrected version of a failed statement, compare it and put it into the
 * editor. askForFix loads the schema, hides the secrets, sends the prompt and restores the secrets
 * in the reply. useAiRun keeps the run, and its state together with canApply decides what the main
 * button does next: ask, cancel, apply or try again. A fix that may not be applied can still be
 * copied.
 */
import { Check, RotateCw, Sparkles, X } from 'lucide-react'
import { useState } from 'react'
import { isSingleSqlStatement } from '../../../shared/sql/split-statements'
import { aiConfigured } from '../../store/ai/ai-configured'
import { providerLine } from '../../store/ai/describe-ai-sends'
import { applyFix } from './apply-fix'
import { fixSqlPrompt, isSameStatement, MOST_SQL_SENT, readFix, type SqlFix } from './fix-sql'
import { redactToRestore } from '../../../shared/redaction/redact-to-restore'
import { errorForModel } from '../../../shared/redaction/error-for-model'
import { namesOfSchema } from '../../../shared/schema/names-of-schema'
import { runAiTask } from './run-ai-task'
import { schemaForTask } from '../../store/ai/schema-for-task'
import { useAiRun } from './use-ai-run'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { Hint } from '../../ui/hint'
import { AiKeyNotice } from './ai-key-notice'
import { AiThinking } from './ai-thinking'
import { CopyButton } from '../../ui/copy-button'
import { FixAnswer } from './fix-answer'

export interface FixWithAiProps {
  tabId: string
  sql: string // the statement that failed
  error: string
}

/**
 * A reply without a usable fix is still a finished run, not a failed one: fix is undefined, and
 * FixAnswer shows the beginning of the text.
 */
interface Answer {
  readonly text: string
  readonly fix: SqlFix | undefined
}

/** Asks for a corrected statement, and puts it into the editor when the user says so. */
export function FixWithAi({ tabId, sql, error }: FixWithAiProps) {
  const isConfigured = useSession((session) => aiConfigured(session.settings))
  const provider = useSession((session) => providerLine(session.settings))
  const { run, start, reset } = useAiRun<Answer>()
  const [isApplied, setApplied] = useState(false)
  // Has to stay below the hooks, since React needs the same ones at every render, also when the
  // settings change while this is shown.
  if (!isConfigured) return <AiKeyNotice />

  function ask() {
    // Otherwise the next answer would count as applied at once, and its main button would be
    // missing.
    setApplied(false)
    void start((signal) => askForFix(sql, error, signal))
  }

  const { state } = run
  const fix = state === 'done' ? run.result.fix : undefined
  // The fix replaces the statement only if every secret is back in it, it differs, and the model
  // saw all of a single statement. At 12,001 characters isWhole is false, and the button offers
  // another try instead.
  const canApply = fix?.hasSecrets === true && !isSameStatement(fix.sql, sql) && isWhole(sql)
  return (
    <section aria-label="Fix with AI" className="flex min-w-0 flex-col gap-3">
      {(state === 'done' || state === 'failed') && (
        <div ref={bringIntoView} className="scroll-mt-3 scroll-mb-12">
          {state === 'done' ? (
            <FixAnswer failed={sql} {...run.result} />
          ) : (
            <FieldError>{run.message}</FieldError>
          )}
        </div>
      )}
      <div className="sticky bottom-0 -my-1 flex flex-wrap items-center gap-1.5 bg-background py-1">
        {state === 'loading' && <AiThinking>Looking for a fix…</AiThinking>}
        {/* One button for every next step, so that the keyboard need not look for it. */}
        {!(state === 'done' && isApplied) && (
          <Button
            key="next"
            type="button"
            size="sm"
            variant={canApply ? 'primary' : state === 'loading' ? 'ghost' : 'secondary'}
            title={canApply ? APPLY_TITLE : state === 'idle' ? ASK_TITLE : undefined}
            onClick={() => {
              // Comes first because canApply is false while loading: without this branch, a click
              // on Cancel would ask a second time.
              if (state === 'loading') reset()
              else if (canApply) setApplied(applyFix(tabId, sql, fix.sql))
              else ask()
            }}
          >
            {nextStep(state, canApply)}
          </Button>
        )}
        {state === 'idle' && <Hint className="truncate">{provider}</Hint>}
        {state === 'done' && (
          <>
            {fix && <CopyButton text={fix.sql} />}
            {(canApply || isApplied) && (
              <Button type="button" size="sm" variant="ghost" onClick={ask}>
                <RotateCw /> Try again
              </Button>
            )}
            <Button type="button" size="sm" variant="ghost" onClick={reset}>
              <X /> Dismiss
            </Button>
          </>
        )}
        {state === 'done' && isApplied && (
          <Hint role="status">Applied to the editor. Review it, then run.</Hint>
        )}
      </div>
    </section>
  )
}

const ASK_TITLE = 'Ask the assistant for a corrected statement (nothing runs)'
const APPLY_TITLE = 'Replace the failed statement in the editor (does not run it)'

function nextStep(state: 'idle' | 'loading' | 'done' | 'failed', canApply: boolean) {
  if (state === 'loading') return 'Cancel'
  if (state === 'idle') {
    return (
      <>
        <Sparkles /> Fix with AI
      </>
    )
  }
  return canApply ? (
    <>
      <Check /> Apply to editor
    </>
  ) : (
    <>
      <RotateCw /> Try again
    </>
  )
}

/** What is too long for the room below the error is shown from its top. */
function bringIntoView(answer: HTMLElement | null): void {
  // As a function of the module this is the same ref at every render, so React calls it when the
  // answer appears, and with null when it goes. An inline function would scroll again at each
  // render.
  answer?.scrollIntoView({ block: 'nearest' })
}

/**
 * Whether the model was sent the whole SQL, as a single statement. Otherwise it has repaired only a part,
 * which must not replace all of it.
 */
function isWhole(sql: string): boolean {
  const { activeConfig } = useSession.getState()
  return sql.length <= MOST_SQL_SENT && isSingleSqlStatement(sql, activeConfig?.engine)
}

async function askForFix(sql: string, error: string, signal: AbortSignal): Promise<Answer> {
  // Taken before the first wait, so the reply is split by the rules of the engine that was active
  // when the question was asked, even if the connection changes meanwhile.
  const { activeConfig } = useSession.getState()
  const schema = await schemaForTask(useSession.getState, `${sql}\n${error}`) // loads the columns, which tell the passwords
  // Reads the state afresh, as the snapshot above dates from before the columns were loaded.
  const hidden = redactToRestore(sql, useSession.getState().schema?.columns)
  const prompt = fixSqlPrompt(hidden, errorForModel(error, [sql, namesOfSchema(schema)]))
  const text = await runAiTask({ task: 'fix-sql', prompt, schema, signal })
  // Needs the same hidden object that made the prompt, because its restore belongs to the secrets
  // taken out of this very statement.
  return { text, fix: readFix(text, hidden, activeConfig?.engine) }
}
