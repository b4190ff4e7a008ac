/*
 * Chooses the one message shown when the picker has no rows. The checks run in order of
 * precedence: a first load, then a search without matches, then a failed load, then a list that is
 * really empty. The hints tell what can be typed instead, which depends on the provider.
 */
import { AGENT_NAMES } from '../../../shared/ai/cli-agents'
import type { AiModelsResultSchema } from '../../../shared/ai/model-list'
import type { AiProvider } from '../../../shared/settings/settings-shape'
import { EmptyState } from '../../ui/empty-state'
import { Loading } from '../../ui/loading'
import { isAgent } from './current-model'

export interface NoModelsProps {
  provider: AiProvider
  list: AiModelsResultSchema | undefined
  isLoading: boolean
  query: string
}

/** What stands in the place of an empty list of models. */
export function NoModels({ provider, list, isLoading, query }: NoModelsProps) {
  const typed = query.trim()
  // The spinner needs a list without error and without models. If models are there but filtered
  // away, a refresh must not hide the reason.
  if (isLoading && !list?.error && !list?.models.length) return <Loading>Loading models…</Loading>
  // Comes before the load error, so a user who types is told about the search even if the list
  // failed.
  if (typed) return <EmptyState title={`No models match "${typed}"`} hint={howToType(provider)} />
  if (list?.error) return <EmptyState title="Could not load the model list" hint={list.error} />
  return <EmptyState title={nothingListed(provider)} hint={howToType(provider)} />
}

function nothingListed(provider: AiProvider): string {
  if (isAgent(provider)) return `${AGENT_NAMES[provider]} lists no models`
  return provider === 'local' ? 'The local server lists no models' : 'No models'
}

function howToType(provider: AiProvider): string {
  if (isAgent(provider)) return 'Type a model name to use it.'
  return provider === 'local'
    ? 'Type the model name your server runs to use it.'
    : 'Type a model id, like anthropic/claude-sonnet-5.5, to use it.'
}
