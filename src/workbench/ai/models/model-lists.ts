// The lists of models that the providers offer. The picker loads them, and other screens read here what they
// need to know of the chosen model.

import { create } from 'zustand'
import type { AiModelSchema, AiModelsResultSchema } from '../../../shared/ai/model-list'
import { errorText } from '../../../shared/errors/error-text'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'

export interface ModelLists {
  readonly lists: ReadonlyMap<string, AiModelsResultSchema> // the latest of each, by `modelListKey`
  readonly isLoading: boolean
}

export const useModelLists = create<ModelLists>(() => ({ lists: new Map(), isLoading: false }))

/** Names the list of the provider in the settings. Each local server has a list of its own. */
export function modelListKey({ aiProvider, aiLocalUrl }: SettingsShape): string {
  return aiProvider === 'local' ? `local:${aiLocalUrl}` : aiProvider
}

/** The list of the provider in the settings; undefined until it has been loaded. */
export function useModelList(): AiModelsResultSchema | undefined {
  const key = useSession((session) => modelListKey(session.settings))
  return useModelLists(({ lists }) => lists.get(key))
}

const NO_MODELS: readonly AiModelSchema[] = []

export function useModels(): readonly AiModelSchema[] {
  return useModelList()?.models ?? NO_MODELS
}

let newestLoad = 0

/**
 * Loads the list of the provider in the settings. `refresh` asks the provider even if the
 * application has a recent list.
 */
export async function loadModels(options: { refresh?: boolean } = {}): Promise<void> {
  const load = ++newestLoad
  const currentKey = () => modelListKey(useSession.getState().settings)
  const key = currentKey()
  useModelLists.setState({ isLoading: true })
  const list = await requestModels(key, options)
  if (load !== newestLoad) return
  useModelLists.setState(({ lists }) => ({
    isLoading: false,
    // The application answers for the provider that it has stored, which may have changed meanwhile.
    lists: key === currentKey() ? new Map(lists).set(key, list) : lists,
  }))
}

async function requestModels(key: string, options: { refresh?: boolean }) {
  try {
    return await ipc.ai.listModels(options)
  } catch (error) {
    const known = useModelLists.getState().lists.get(key)
    return {
      models: known?.models ?? [],
      fetchedAt: known?.fetchedAt ?? 0,
      source: known?.models.length ? 'cache' : 'none',
      error: errorText(error),
    } satisfies AiModelsResultSchema
  }
}
