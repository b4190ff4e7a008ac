/*
 * Chooses between two empty states by whether the assistant is configured. When it is, the user
 * sees example questions, and `speaksSql` decides whether they include the ones for an agent that
 * can act. When it is not, `isLocal` picks the title and the instructions, and a button opens the
 * AI section of the settings. The component keeps no state of its own, so it follows its props at
 * each render.
 */
import { Sparkles } from 'lucide-react'
import { openSettingsSection } from '../store/open-settings-section'
import { Button } from '../ui/button'
import { EmptyState } from '../ui/empty-state'

/** What stands in the place of a chat: how to set the assistant up, or what to ask it. */
export function FirstSteps({
  isConfigured,
  isLocal,
  speaksSql,
}: {
  isConfigured: boolean
  /**
   * Matters only while nothing is configured.
   */
  isLocal: boolean
  /**
   * Matters only once the assistant is configured.
   */
  speaksSql: boolean
}) {
  if (isConfigured) {
    return (
      <EmptyState
        title="Ask anything about this database."
        hint={speaksSql ? AGENT_HINT : CHAT_HINT}
        className="overflow-y-auto"
      />
    )
  }
  return (
    <EmptyState
      title={
        <span className="flex flex-col items-center gap-2">
          <Sparkles className="size-6 text-fg-3" />
          {isLocal ? 'No local model' : 'No API key'}
        </span>
      }
      hint={isLocal ? LOCAL_SETUP : SETUP}
      action={
        <Button
          type="button"
          size="lg"
          variant="outline"
          data-autofocus=""
          onClick={() => openSettingsSection('ai')}
        >
          Open Settings
        </Button>
      }
      className="overflow-y-auto"
    />
  )
}

/**
 * These texts stand below the component that uses them. That works because they are read when it
 * renders, after the whole module has been evaluated.
 */
const SETUP =
  'The assistant uses your own OpenRouter key (it reaches Claude, GPT, Gemini and other models), or a model ' +
  'on this machine. Set it up in Settings → AI.'
const LOCAL_SETUP =
  'Name the model your local server runs (Ollama or LM Studio) in Settings → AI. Everything stays on this ' +
  'machine.'
const AGENT_HINT =
  'Try: "show the latest 10 orders, only id, total, created_at", "top 5 customers by revenue last 30 days", ' +
  'or "why might my query be slow on the orders table?" The agent asks before it opens, runs or changes anything.'
const CHAT_HINT =
  'Try: "top 5 customers by revenue last 30 days" or "why might my query be slow on the orders table?"'
