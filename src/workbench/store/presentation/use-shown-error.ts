// Removes data from error messages while others may be looking. Databases quote the values that they refuse,
// also those of masked columns, and a lost connection names its server.

import { hideRowValues } from '../../../shared/redaction/hide-row-values'
import { withoutAddresses } from './host-label'
import { usePresenting } from './use-presenting'

export function useShownError(): <Text extends string | null | undefined>(
  error: Text,
) => Text | string {
  const presenting = usePresenting()
  return (error) =>
    presenting && error ? withoutAddresses(presenting, hideRowValues(error)) : error
}
