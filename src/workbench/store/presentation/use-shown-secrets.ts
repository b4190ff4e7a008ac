// A question or a review shows a statement with the values of its variables. While others may be looking, the secret
// ones are variables again.

import { useMemo } from 'react'
import { secretHider } from '../../../shared/redaction/secret-hider'
import { useSession } from '../use-session'
import { secretsAmong } from '../variables/variable-value'
import { usePresenting } from './use-presenting'

/** Returns a function that takes the secrets of the tab's variables out of a text. */
export function useShownSecrets(tabId: string | undefined): (text: string) => string {
  const presenting = usePresenting()
  const values = useSession(({ tabs }) => tabs.find(({ id }) => id === tabId)?.queryVars)
  const engine = useSession(({ activeConfig }) => activeConfig?.engine)
  return useMemo(() => {
    const secrets = presenting && values ? secretsAmong(Object.keys(values), values) : undefined
    return secrets ? secretHider(secrets, engine) : String
  }, [presenting, values, engine])
}
