/*
 * Draws the assistant's side of the workbench: a header, then the transcript or the first steps,
 * then the message box. The conversation and the settings come from the session store, while the
 * unsent text and images live in a store of their own, which the composer changes through setDraft
 * and setImages. Sending takes the message out of that store, hands it to aiAsk and puts it back
 * if the answer is falsy. A wish for focus also arrives through a store, and an effect here
 * carries it out once.
 */
import { Bookmark, Sparkles, Trash2 } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { isMemoryEnabled } from '../../shared/ai/memory-prompt'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { plural } from '../../shared/plural'
import { aiConfigured } from '../store/ai/ai-configured'
import type { AiTurn } from '../store/session/chat-turn'
import { useMemory } from '../store/ai/memory/use-memory'
import { useComposerFocus } from '../store/ai/use-composer-focus'
import { setDraft, setImages, useUnsentMessage } from '../store/ai/use-unsent-message'
import type { Session } from '../store/session/session'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { IconButton } from '../ui/icon-button'
import { Strip } from '../ui/strip'
import { AiComposer } from './composer/ai-composer'
import { FirstSteps } from './first-steps'
import { Transcript } from './transcript'
import { useSends, useShownContext } from './use-sends'

/** The chat about the open connection. */
export function AiPanel() {
  const chat = useSession(shownChat)
  const isPending = useSession((session) => session.aiPending)
  const isConfigured = useSession((session) => aiConfigured(session.settings))
  const isLocal = useSession((session) => session.settings.aiProvider === 'local')
  // With no connection open the engine is taken to be postgres, so the first steps and the
  // placeholder still have a case to follow.
  const speaksSql = useSession((session) => isSqlEngine(session.activeConfig?.engine ?? 'postgres'))
  const { draft, images } = useUnsentMessage()
  const sends = useSends(images.length)
  const context = useShownContext()
  const composer = useRef<HTMLDivElement>(null)
  useWantedFocus(composer)

  // Works on the draft and images of the render that made this function, so they survive the
  // clearing of the store and can be restored after the wait.
  async function submit() {
    // White space alone is no message, but images without a word are. The check for a pending
    // answer is needed here because the composer does not include it in canSend.
    if (isPending || (!draft.trim() && images.length === 0)) return
    // The box is emptied before the wait, so the user can write the next message while this one is
    // on its way.
    setDraft('')
    setImages([])
    if (await useSession.getState().aiAsk(draft, { images })) return
    // The question was refused and comes back, unless the user has written something else since.
    const newer = useUnsentMessage.getState()
    // Text and images are restored separately. If the user has typed a new line but attached
    // nothing, the new line stays and the old images return beside it. The store is read afresh
    // because the values in this closure date from before the wait.
    if (!newer.draft.trim()) setDraft(draft)
    if (newer.images.length === 0) setImages(images)
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <Head hasChat={chat.length > 0} />
      {chat.length > 0 ? (
        <Transcript chat={chat} />
      ) : (
        <FirstSteps isConfigured={isConfigured} isLocal={isLocal} speaksSql={speaksSql} />
      )}
      <div ref={composer} className="contents">
        <AiComposer
          draft={draft}
          onDraft={setDraft}
          onSubmit={() => void submit()}
          onStop={() => void useSession.getState().aiCancel()}
          pending={isPending}
          enabled={isConfigured}
          placeholder={placeholderFor(isConfigured, isLocal, speaksSql)}
          agent={speaksSql}
          sends={sends}
          context={context}
          images={images}
          onImages={setImages}
        />
      </div>
    </div>
  )
}

/**
 * One shared array, because the selector has to return the same reference each time. A new [] per
 * call would count as a changed value and cause needless renders.
 */
const NO_CHAT: readonly AiTurn[] = []

/** Returns the chat if it belongs to the open connection. */
function shownChat({ aiChat, aiChatConnectionId, activeConfig }: Session): readonly AiTurn[] {
  // A missing connection is compared as null, so a chat that was held without one shows while none
  // is open. A chat of connection A gives NO_CHAT while B is open, although it is still in the
  // session.
  return aiChatConnectionId === (activeConfig?.id ?? null) ? aiChat : NO_CHAT
}

function placeholderFor(isConfigured: boolean, isLocal: boolean, speaksSql: boolean): string {
  // The missing setup comes before the engine, since the box is disabled until a provider is
  // configured and the placeholder is then the hint on how to enable it.
  if (!isConfigured) {
    return isLocal
      ? 'Choose a local model in Settings to enable AI'
      : 'Add an OpenRouter API key in Settings to enable AI'
  }
  return speaksSql
    ? 'Ask anything, or tell the agent what to do: show the latest 10 orders…'
    : 'Ask for a query, paste an error, or describe what you want to find…'
}

/** Focuses the message box when that is wanted, or the button that leads to the setup. */
function useWantedFocus(composer: { readonly current: HTMLElement | null }): void {
  // The wish is a flag in a store, so code outside this panel can ask for focus without holding a
  // reference to the box.
  const isWanted = useComposerFocus((focus) => focus.isWanted)
  useEffect(() => {
    if (!isWanted) return
    // The flag is lowered before the focus moves, so one wish is served once. The next wish turns
    // it from false to true again, which is what makes the effect run.
    useComposerFocus.setState({ isWanted: false })
    // The composer disables its textarea while no provider is set up, so this finds nothing then
    // and the search goes on to the setup button.
    const box = composer.current?.querySelector<HTMLElement>('textarea:enabled')
    // The setup button is outside the composer's wrapper, so the search starts from the parent,
    // which is the whole panel. If neither element exists, the focus stays where it is.
    const setup = composer.current?.parentElement?.querySelector<HTMLElement>('[data-autofocus]')
    ;(box ?? setup)?.focus()
  }, [isWanted, composer])
}

/**
 * The clear button follows the shown chat, so it is absent while the session holds a chat of
 * another connection.
 */
function Head({ hasChat }: { hasChat: boolean }) {
  return (
    <Strip>
      <Sparkles className="mx-1 text-fg-2" />
      <h2 className="flex-1 font-semibold">Assistant</h2>
      <MemoryButton />
      {hasChat && (
        <IconButton
          variant="plain"
          label="Clear conversation"
          onClick={() => useSession.getState().aiClear()}
        >
          <Trash2 />
        </IconButton>
      )}
    </Strip>
  )
}

/** Opens the notes. Only a saved connection can have any. */
function MemoryButton() {
  // Without an open connection both names are undefined, and the check before the markup then
  // hides the button. The hooks in between must still run, since React needs them in the same
  // order on each render.
  const { id, name } = useSession((session) => session.activeConfig) ?? {}
  const isSaved = useSession((session) => session.savedConnections.some((saved) => saved.id === id))
  const isOn = useSession((session) => isMemoryEnabled(id, session.settings))
  // Reads 0 until the store has notes for this connection, so the button can appear before they
  // are loaded.
  const count = useMemory(({ notes }) => notes.get(id ?? '')?.length ?? 0)
  useEffect(() => {
    // Runs again when another connection is opened or when the open one gets saved, which is the
    // moment it can first have notes.
    if (id !== undefined && isSaved) void useMemory.getState().load(id)
  }, [id, isSaved])
  if (id === undefined || name === undefined || !isSaved) return null
  // Memory that is switched off dims the button and adds ", off" to its label, but the notes can
  // still be opened.
  return (
    <Button
      type="button"
      variant="ghost"
      size="sm"
      aria-label={`Memory: ${count} ${plural(count, 'note')}${isOn ? '' : ', off'}. Open`}
      title="What the assistant remembers about this database"
      className={cn('gap-1 px-1.5 tabular-nums', !isOn && 'opacity-50')}
      onClick={() => useMemory.getState().open(id, name)}
    >
      <Bookmark />
      {count}
    </Button>
  )
}
