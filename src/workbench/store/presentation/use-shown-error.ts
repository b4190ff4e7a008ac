// Removes data from error messages while others may be looking. Databases quote the values that they refuse,
// also those of masked columns, and a lost connection names its server.

import { redactRowValues } from '../../../shared/redaction/redact-row-values'
import { useSession } from '../use-session'
import { withoutAddresses, withoutWords } from './host-label'
import { usePresenting } from './use-presenting'

export function useShownError(): <Text extends string | null | undefined>(
  error: Text,
) => Text | string {
  const presenting = usePresenting()
  const hosts = useSession(({ tried }) => tried?.hosts)
  return (error) => {
    if (!presenting || !error) return error
    // A host with a simple name, such as "shop", may share it with a table.
    const addresses = hosts?.filter((host) => /[.:]|^localhost$/i.test(host)) ?? []
    return withoutAddresses(true, withoutWords(redactRowValues(error), addresses))
  }
}
