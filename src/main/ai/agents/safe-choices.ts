// May a saved model or option reach a program? The settings take any text, and one that begins with a dash would
// be read as an option.

import { isSafeModelName, isSafeOptionId } from '../../../shared/ai/safe-names'
import type { AgentChoices } from './agent-run'

/** Returns why the choices cannot be used, or undefined when they can. */
export function unsafeChoice({ model, effort, serviceTier }: AgentChoices): string | undefined {
  if (model && !isSafeModelName(model)) {
    return 'That model name cannot be used. Choose a model in Settings, AI.'
  }
  if (effort && !isSafeOptionId(effort)) {
    return 'That reasoning level cannot be used. Choose one in Settings, AI.'
  }
  if (serviceTier && !isSafeOptionId(serviceTier)) {
    return 'That speed cannot be used. Choose one in Settings, AI.'
  }
  return undefined
}
