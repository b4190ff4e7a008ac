/*
 * Renders the log of a Redis command line: the entries that were run or refused, then those still
 * waiting, in one scrolling area. An entry shows its prompt and command, and below them one
 * outcome: a notice, an error, a spinner or the reply. While the user is presenting, the prompt,
 * command, node and error are masked here, and replies pass through the function from
 * useShownReply. State comes in through props, so a reply appears when the parent passes a new
 * list.
 */
import { memo, useLayoutEffect, useRef } from 'react'
import { withoutAddresses } from '../../store/presentation/host-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import type { CliEntry } from '../../store/redis/redis-tab-state'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'
import { useCopied } from '../../ui/use-copied'
import { maskCommand } from './mask-reply'
import { shownPrompt } from './shown-prompt'
import { useShownReply } from './use-shown-reply'

const LONGEST_SHOWN = 50_000 // characters; more would hold up the window

export interface CliOutputProps {
  entries: readonly CliEntry[]
  waiting: readonly CliEntry[] // not sent yet
  onClick: () => void // unless the user is selecting text
}

/** Lists what was typed and what came back. The column is reversed, so that the newest entry stays in view. */
export function CliOutput({ entries, waiting, onClick }: CliOutputProps) {
  const area = useRef<HTMLDivElement>(null)
  // A layout effect runs before the browser paints, so the jump to the newest entry is not seen as
  // a flicker.
  useLayoutEffect(() => {
    area.current?.scrollTo({ top: 0 }) // its lower end
  }, [entries, waiting])
  return (
    <div
      ref={area}
      role="log"
      aria-label="Output"
      onClick={() => getSelection()?.isCollapsed !== false && onClick()}
      className="flex min-h-0 flex-1 cursor-text flex-col-reverse overflow-y-auto bg-background px-4 py-3 font-mono text-13/5 select-text"
    >
      <div className="mb-auto">
        {entries.map((entry) => (
          <Entry key={entry.id} entry={entry} />
        ))}
        {waiting.map((entry) => (
          <Entry key={entry.id} entry={entry} isWaiting />
        ))}
      </div>
    </div>
  )
}

/**
 * The memo spares older entries a new render when one is added. That works as long as an update
 * keeps the objects of the entries it does not change.
 */
const Entry = memo(function Entry({ entry, isWaiting }: { entry: CliEntry; isWaiting?: true }) {
  const { command, durationMs, result } = entry
  const presenting = usePresenting()
  const prompt = shownPrompt(presenting, entry.prompt)
  return (
    <div className="pb-2 [contain-intrinsic-size:auto_48px] [content-visibility:auto]">
      <div className="wrap-anywhere whitespace-pre-wrap">
        <span className="text-fg-2">{prompt}</span> {presenting ? maskCommand(command) : command}
        {durationMs !== null && (
          <span className="pl-3 text-11 whitespace-nowrap text-fg-3 tabular-nums">
            {durationMs.toLocaleString('en-US')} ms
            {result?.node !== undefined && ` · ${presenting ? 'one node' : result.node} only`}
          </span>
        )}
      </div>
      {isWaiting ? <p className="text-fg-2">waits its turn</p> : <Outcome entry={entry} />}
    </div>
  )
})

/**
 * The order of the checks matters: an entry with a notice or an error has no result, and would
 * otherwise look as if it were still waiting.
 */
function Outcome({ entry: { command, result, error, notice } }: { entry: CliEntry }) {
  const presenting = usePresenting()
  const shown = useShownReply()
  if (notice !== undefined) return <p className="wrap-anywhere text-fg-2">(not sent) {notice}</p>
  if (error !== null) {
    const said = withoutAddresses(presenting, error)
    return <p className="wrap-anywhere text-danger-text">(error) {said}</p>
  }
  if (!result) {
    return (
      <p className="flex items-center gap-1.5 text-fg-2">
        <Spinner /> waiting…
      </p>
    )
  }
  // Tests for null and undefined alone, so that 0 or an empty text still counts as a reply.
  if (result.reply === null || result.reply === undefined) return <p className="text-null">(nil)</p>
  return <Reply text={shown(command, String(result.reply))} />
}

function Reply({ text }: { text: string }) {
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(text))
  // Zero or less for a text that fits, which leaves out the line below. With 60,000 characters it
  // is 10,000, and the button copies all 60,000.
  const hidden = text.length - LONGEST_SHOWN
  return (
    <>
      <pre className="wrap-anywhere whitespace-pre-wrap">{text.slice(0, LONGEST_SHOWN)}</pre>
      {hidden > 0 && (
        <p className="flex items-center gap-2 font-sans text-12 text-fg-2 select-none">
          … {hidden.toLocaleString('en-US')} more characters
          <Button type="button" size="xs" onClick={copy}>
            {isCopied ? 'Copied' : 'Copy whole reply'}
          </Button>
        </p>
      )}
    </>
  )
}
