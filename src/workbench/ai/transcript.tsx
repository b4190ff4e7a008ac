/*
 * Renders the turns of a chat in order, choosing a look by who speaks: the user, an outside client
 * or the assistant. An assistant's answer is a list of parts, where text is formatted and an
 * action becomes a card that looks up its own state by id. The scrolling rests on a reversed flex
 * box, whose resting position is its end, so growing text needs no code to follow it.
 */
import { memo, useEffect, useRef } from 'react'
import { isOpen } from '../store/session/agent-card'
import type { AiTurn, TurnPart } from '../store/session/chat-turn'
import { useSession } from '../store/use-session'
import { cn } from '../ui/cn'
import { CodeBlock } from '../ui/code-block'
import { Spinner } from '../ui/spinner'
import { AnswerText } from './answer-text'
import { AgentActionCard } from './card/agent-action-card'
import { ImageGrid } from './composer/image-grid'

/**
 * Shows the conversation. It stays scrolled to its end while an answer grows, unless the user has scrolled up
 * to read.
 */
export function Transcript({ chat }: { chat: readonly AiTurn[] }) {
  const box = useRef<HTMLDivElement>(null)
  // The id changes when a turn is added, not when its text grows. The effect below therefore jumps
  // to the end for a new turn, and leaves a user who has scrolled up alone while an answer
  // streams.
  const newest = chat.at(-1)?.id
  useEffect(() => {
    if (box.current) box.current.scrollTop = 0 // the end, since the box is filled from below
  }, [newest])
  // The reversed box has a single child, so the turns inside keep their normal order. The
  // automatic bottom margin takes up the free space, which puts a short conversation at the top.
  return (
    <div
      ref={box}
      role="log"
      aria-label="Conversation"
      aria-busy={chat.some(({ streaming }) => streaming)}
      className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto"
    >
      <div className="mb-auto flex flex-col gap-4 p-3 select-text">
        {chat.map((turn) => (
          <ChatTurn key={turn.id} turn={turn} />
        ))}
      </div>
    </div>
  )
}

/**
 * Memoized by the turn object, so while one answer streams the other turns are not drawn again. A
 * change to a turn must therefore come as a new object; one made in place would not show.
 */
const ChatTurn = memo(function ChatTurn({ turn }: { turn: AiTurn }) {
  if (turn.role === 'assistant') return <Answer turn={turn} />
  return turn.external ? <ClientRule>{turn.content}</ClientRule> : <Question turn={turn} />
})

function Question({ turn: { content, images = [] } }: { turn: AiTurn }) {
  return (
    <div className="flex max-w-9/10 flex-col gap-2 self-end rounded-md bg-control px-2.5 py-1.5">
      {images.length > 0 && <ImageGrid images={images} />}
      {content && <p className="wrap-anywhere whitespace-pre-wrap">{content}</p>}
    </div>
  )
}

/** The name of an outside client, between two lines. */
function ClientRule({ children }: { children: string }) {
  return (
    <p className="flex items-center gap-2 text-center text-12 text-fg-2 before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </p>
  )
}

function Answer({ turn }: { turn: AiTurn }) {
  // A turn without parts shows its content as a single text part.
  const { content, parts = [{ kind: 'text', text: content } as const], streaming, error } = turn
  // Gives a boolean, so changes to other actions do not redraw the answer. While a card is open
  // the model is waiting for the user, and "thinking…" would be wrong. An action without a card
  // counts as not waiting.
  const waitsForUser = useSession(({ aiActions }) =>
    parts.some((part) => {
      const card = part.kind === 'action' ? aiActions.get(part.actionId) : undefined
      return card !== undefined && isOpen(card)
    }),
  )
  return (
    <div className="flex min-w-0 flex-col gap-2">
      {parts.map((part, index) => (
        <Part key={index} part={part} />
      ))}
      {streaming && !waitsForUser && (
        <p role="status" className="flex items-center gap-1.5 text-12 text-fg-2">
          <Spinner className="size-3" /> thinking…
        </p>
      )}
      {error && (
        <CodeBlock role="alert" className={cn('bg-box-danger text-danger-text')}>
          {error}
        </CodeBlock>
      )}
    </div>
  )
}

/**
 * Text of nothing but white space draws nothing, which avoids an empty gap between cards. Leading
 * space is cut, and trailing space is left to the renderer.
 */
function Part({ part }: { part: TurnPart }) {
  if (part.kind === 'action') return <AgentActionCard actionId={part.actionId} />
  return part.text.trim() ? <AnswerText text={part.text.trimStart()} /> : null
}
