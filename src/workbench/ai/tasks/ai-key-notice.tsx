/*
 * Says what is missing, a local model or an OpenRouter key, and offers a button that leads to the
 * AI section of the settings.
 */
import { Sparkles } from 'lucide-react'
import { openSettingsSection } from '../../store/open-settings-section'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'

/** Shown in place of a task while the assistant is not set up. */
export function AiKeyNotice({ onLeave }: { onLeave?: () => void }) {
  const isLocal = useSession((session) => session.settings.aiProvider === 'local')
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-fg-2">
      <Sparkles />
      <p>
        {isLocal
          ? 'Choose a local model in Settings to use AI.'
          : 'Add an OpenRouter key in Settings to use AI.'}
      </p>
      <Button
        type="button"
        size="sm"
        onClick={() => {
          // Comes first, so that a surrounding popover such as that of AskFilter is told to close
          // before the settings open.
          onLeave?.()
          openSettingsSection('ai')
        }}
      >
        Open Settings
      </Button>
    </div>
  )
}
