/*
 * Draws the strip below the models with a line about the list's origin and a button that fetches
 * it again. The line is derived at each render from the settings, the list and the store's loading
 * flag, and nothing is kept here. A failed refresh can leave older models in the list, so error
 * and age are weighed together.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import { AGENT_NAMES } from '../../../shared/ai/cli-agents'
import type { AiModelsResultSchema } from '../../../shared/ai/model-list'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { loadModels, useModelLists } from './model-lists'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { relativeTime } from '../../ui/relative-time'
import { Strip } from '../../ui/strip'
import { isAgent } from './current-model'

/** Where the list comes from, how old it is, and what went wrong with it. */
export function PickerFooter({
  list,
  now,
}: {
  list: AiModelsResultSchema | undefined
  now: number // milliseconds
}) {
  // Turns the icon and disables the button, so a second refresh cannot be started from here while
  // one runs.
  const isLoading = useModelLists((lists) => lists.isLoading)
  const settings = useSession((session) => session.settings)
  const text = listOrigin(settings, list, { isLoading, now })
  return (
    <Strip footer className="mt-auto bg-transparent pr-1.5 pl-3 text-12 text-fg-2">
      {list?.error && <TriangleAlert className="size-3 text-warning-text" />}
      <span
        title={list?.error ?? text}
        className={cn('min-w-0 flex-1 truncate', list?.error && 'text-warning-text')}
      >
        {text}
      </span>
      <Button
        type="button"
        variant="ghost"
        size="xs"
        aria-label="Refresh model list"
        disabled={isLoading}
        onClick={() => void loadModels({ refresh: true })}
      >
        <RefreshCw className={cn(isLoading && 'animate-spin')} /> Refresh
      </Button>
    </Strip>
  )
}

function listOrigin(
  { aiProvider, aiLocalUrl }: Pick<SettingsShape, 'aiProvider' | 'aiLocalUrl'>,
  list: AiModelsResultSchema | undefined,
  { isLoading, now }: { isLoading: boolean; now: number },
): string {
  // A missing list reads like one that was never fetched: fetchedAt is 0, which the checks below
  // take as no date.
  const { error, fetchedAt = 0, origin } = list ?? {}
  // Computed even for 0, but put into a text only where fetchedAt is set.
  const age = relativeTime(fetchedAt, now)
  if (aiProvider === 'openrouter') {
    // The order matters: an error with a date means that older models are still shown, an error
    // without one that there is nothing to show.
    if (error && fetchedAt) return `Could not refresh. Showing the list from ${age}.`
    if (error) return 'Could not load the list from OpenRouter.'
    if (fetchedAt) return `Updated ${age} from OpenRouter`
    return isLoading ? 'Loading models…' : 'OpenRouter'
  }
  // For agents and a local server the error is the whole text, without an age.
  if (error) return error
  if (!isAgent(aiProvider)) return `From ${aiLocalUrl}`
  const name = AGENT_NAMES[aiProvider]
  if (origin?.kind !== 'ketrel-list') return `From ${name} on this computer`
  // A cliVersion of 2.1 gives " v2.1" after the name; without one the text ends at the name.
  const version = origin.cliVersion ? ` v${origin.cliVersion}` : ''
  return `From Ketrel's model list for ${name}${version}`
}
