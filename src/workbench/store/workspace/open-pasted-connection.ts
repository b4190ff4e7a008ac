// Fills in the connection form from a connection URL or a link that the user pasted.

import { prefillFromConnectionUrl } from '../../../shared/connections/connection-url'
import { errorText } from '../../../shared/errors/error-text'
import { isDeepLink, parseDeepLink } from '../../../shared/workspace/deep-link'
import { openPrefilledForm } from './launch-actions'

/** Returns why the text names no connection, or null when the form is open. */
export function openPastedConnection(pasted: string): string | null {
  const text = pasted.trim()
  if (!isDeepLink(text)) {
    try {
      openPrefilledForm(prefillFromConnectionUrl(text))
      return null
    } catch (error) {
      return errorText(error)
    }
  }
  const link = parseDeepLink(text)
  if (link.kind === 'invalid') return link.message
  if (link.kind === 'workspace') return 'Use File > Open workspace folder for workspaces'
  openPrefilledForm(link.prefill)
  return null
}
