// Databases quote the values that they refuse, also those of columns that an audience sees masked.

import { hideRowValues } from '../../../shared/redaction/hide-row-values'
import { usePresenting } from './use-presenting'

export function useShownError(): <Text extends string | null | undefined>(
  error: Text,
) => Text | string {
  const presenting = usePresenting()
  return (error) => (presenting && error ? hideRowValues(error) : error)
}
