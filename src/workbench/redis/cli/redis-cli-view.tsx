// The command line of a Redis server: whatever the user types, and what the server says to it.

import { CornerDownLeft, Eraser, Square } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type FormEvent } from 'react'
import { counted } from '../../../shared/plural'
import { withoutAddresses } from '../../store/presentation/host-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import type { CliEntry } from '../../store/redis/redis-tab-state'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { setTypedText, useTypedText } from '../../store/redis/typed-text'
import { useRedisTabs } from '../../store/redis/use-redis-tabs'
import { useSession } from '../../store/use-session'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Pill } from '../../ui/pill'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import type { RedisTab } from '../redis-views'
import { useInspectedRow, type InspectedFacts } from '../use-inspected-row'
import { CliOutput } from './cli-output'
import { CliQuestionDialog } from './cli-question-dialog'
import { maskCommand } from './mask-reply'
import { cancelCommands, promptText, runLines, scriptKillFor, type CliQuestion } from './run-lines'
import { StopScriptDialog } from './stop-script-dialog'
import { useHistoryKeys } from './use-history-keys'
import { shownPrompt } from './shown-prompt'
import { useShownReply } from './use-shown-reply'

/**
 * One shared array, so that the selectors return the same reference while a tab has no entries. A
 * new [] on each call would count as a change and make the view render again.
 */
const NO_ENTRIES: readonly CliEntry[] = []

/**
 * Joins the output, the input and the dialogs of one tab. Submitted text goes to runLines, and
 * what comes of it arrives through the entries in the store, so nothing here waits for a reply.
 * Only the open question and the offer to stop a script are state of the view itself.
 */
export function RedisCliView({ tab: { id } }: { tab: RedisTab }) {
  const presenting = usePresenting()
  const shownReply = useShownReply()
  const input = useRef<HTMLTextAreaElement>(null)
  const entries = useRedisTabs(({ cli }) => cli.get(id)?.entries ?? NO_ENTRIES)
  const waiting = useRedisTabs(({ cli }) => cli.get(id)?.waiting ?? NO_ENTRIES)
  const isBusy = useRedisTabs(({ cli }) => cli.get(id)?.busy === true)
  const [question, setQuestion] = useState<CliQuestion | null>(null)
  const [scriptKill, setScriptKill] = useState<readonly string[] | null>(null)
  // newestFacts builds a new object on each call, so the memo hands over the same one until the
  // entries or the masking change.
  useInspectedRow(
    id,
    useMemo(() => newestFacts(entries, presenting, shownReply), [entries, presenting, shownReply]),
  )

  return (
    <section aria-label="redis-cli" className="@container/cli flex min-h-0 min-w-0 flex-1 flex-col">
      <ViewToolbar>
        <ViewTitle
          title={<span className="font-mono">redis-cli</span>}
          meta="↑/↓ history · ⏎ run"
        />
        <span className="ml-auto" />
        {entries.length > 0 && (
          <span className="text-12 text-fg-2 tabular-nums">
            {counted(entries.length, 'command')}
          </span>
        )}
        <IconButton
          variant="plain"
          label="Clear output"
          disabled={entries.length === 0}
          onClick={() => useRedisTabs.getState().updateCli(id, () => ({ entries: [] }))}
        >
          <Eraser />
        </IconButton>
      </ViewToolbar>
      {entries.length + waiting.length > 0 ? (
        <CliOutput entries={entries} waiting={waiting} onClick={() => input.current?.focus()} />
      ) : (
        <NoOutput />
      )}
      <CommandForm
        inputRef={input}
        tabId={id}
        isBusy={isBusy}
        onSubmit={(text) => {
          // Null means that there is nothing to ask, and the field can be emptied. With a question
          // the text stays: the dialog empties it on confirmation, and closing the dialog leaves
          // it to be changed.
          const asked = runLines(id, text)
          setQuestion(asked)
          if (!asked) setTypedText(id, '')
        }}
        onCancel={() => {
          cancelCommands(id)
          // The dialog gets this only while the tab is busy, and null once the command has ended.
          setScriptKill(scriptKillFor(id))
        }}
      />
      <StopScriptDialog kill={isBusy ? scriptKill : null} onClose={() => setScriptKill(null)} />
      <CliQuestionDialog tabId={id} question={question} onClose={() => setQuestion(null)} />
    </section>
  )
}

function NoOutput() {
  // The gate decides nothing but the hint here. Whether a command may be sent is checked when it
  // is run.
  const { canWrite } = useRedisWriteGate()
  const examples = 'PING · INFO\u00a0server · DBSIZE · CLIENT\u00a0LIST' // no command breaks in two
  return (
    <EmptyState
      className="bg-background"
      title="Type a Redis command below"
      hint={
        canWrite
          ? `${examples} · CONFIG\u00a0GET\u00a0maxmemory`
          : `${examples} — write commands need edit mode`
      }
    />
  )
}

interface CommandFormProps {
  inputRef: React.RefObject<HTMLTextAreaElement | null>
  tabId: string
  isBusy: boolean
  /**
   * Gets text that is trimmed and not empty. It can hold several lines, pasted or typed with
   * Shift+Enter.
   */
  onSubmit: (line: string) => void
  onCancel: () => void
}

/**
 * The text is kept under the tab's id and not in this component, so that the view and the question
 * dialog can empty it too. While a command runs, Cancel takes the place of Run, but Enter still
 * submits.
 */
function CommandForm({ inputRef, tabId, isBusy, onSubmit, onCancel }: CommandFormProps) {
  const sidebarDb = useSession((session) => session.redisDb)
  // Follows the sidebar until the tab has a database of its own. After SELECT 3 the prompt shows
  // 3, whatever the sidebar has open.
  const db = useRedisTabs(({ cli }) => cli.get(tabId)?.db ?? sidebarDb)
  const prompt = useSession(({ activeConfig, settings }) =>
    shownPrompt(settings.presentationMode, promptText(activeConfig, db)),
  )
  // For "a:6379[3]>" this is 6: "a:6379" may be cut short, "[3]>" is not. The last bracket counts,
  // since a host can contain brackets as well.
  const databaseStart = prompt.lastIndexOf('[') // in view, however long the host is
  const text = useTypedText(tabId)
  const setText = (typed: string) => setTypedText(tabId, typed)
  const { browse, stopBrowsing } = useHistoryKeys(setText)
  useEffect(() => inputRef.current?.focus(), [inputRef])

  function submit(event: FormEvent) {
    event.preventDefault()
    const line = text.trim()
    // The Run button is disabled for blank text, but Enter submits without the button and still
    // gets here.
    if (line === '') return
    stopBrowsing()
    // A click on Run may have moved the focus to the button; the field takes it back for the next
    // line.
    inputRef.current?.focus()
    onSubmit(line)
  }

  return (
    <form
      onSubmit={submit}
      className="flex min-h-9 shrink-0 items-start gap-2 border-t border-line bg-surface py-1.5 pr-2 pl-4"
    >
      <span
        title={prompt}
        className="flex max-w-[40%] shrink-0 font-mono text-13/6 text-fg-2 select-text"
      >
        <span className="truncate">{prompt.slice(0, databaseStart)}</span>
        {prompt.slice(databaseStart)}
      </span>
      <textarea
        ref={inputRef}
        rows={1}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={(event) => {
          // Shift+Enter adds a line, and Enter during composition accepts what an input method
          // suggests, so neither submits. Without preventDefault, a plain Enter would also put a
          // line break into the field.
          if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing) {
            event.preventDefault()
            event.currentTarget.form?.requestSubmit()
          } else browse(event)
        }}
        aria-label="Redis command"
        placeholder="GET myKey"
        spellCheck={false}
        autoComplete="off"
        className="field-sizing-content max-h-40 min-w-0 flex-1 resize-none font-mono text-13/6 outline-none placeholder:text-fg-3"
      />
      {isBusy ? (
        <Pill
          aria-label="Cancel"
          title="Cancel a blocking command"
          onClick={() => {
            // This button is replaced when the command ends, and a focus left on it would be lost.
            inputRef.current?.focus()
            onCancel()
          }}
        >
          <Square className="size-3 fill-current" /> Cancel
        </Pill>
      ) : (
        <Pill type="submit" aria-label="Send" disabled={text.trim() === ''}>
          <CornerDownLeft /> Run
        </Pill>
      )}
    </form>
  )
}

/** Returns the newest command for the details panel; null until it has an outcome. */
function newestFacts(
  entries: readonly CliEntry[],
  presenting: boolean,
  shownReply: ReturnType<typeof useShownReply>,
): InspectedFacts | null {
  const newest = entries.at(-1)
  if (!newest) return null
  const { prompt, command, result, error, notice, durationMs } = newest
  // The loose comparison covers a missing result as well as a nil reply. A reply of 0 or an empty
  // text is still shown.
  const reply = result?.reply == null ? null : shownReply(command, String(result.reply))
  // An error wins over a notice, and a notice over a reply. A refused line has no error and no
  // result, so its notice is what is said.
  const said = error === null ? (notice ?? reply) : withoutAddresses(presenting, error)
  // With no result, error or notice, the command is still running. A nil reply gets past this,
  // because its result is an object.
  if (!result && error === null && notice === undefined) return null
  return {
    rowNumber: entries.length,
    columnIndex: 1,
    facts: [
      ['command', shownPrompt(presenting, prompt), presenting ? maskCommand(command) : command],
      ['reply', error === null ? 'reply' : 'error', said],
      ['duration', 'ms', durationMs],
    ],
  }
}
