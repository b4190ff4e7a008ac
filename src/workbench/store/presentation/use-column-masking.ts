import { useMemo } from 'react'
import { maskValue } from '../../../shared/masking/mask-value'
import { resolveMaskedColumns } from '../../../shared/masking/masked-columns'
import { useSession } from '../use-session'
import { detectMaskedColumns } from './detect-masked-columns'
import { usePresentation } from './presentation-config'

/** Returns a value of a column as it may be shown. Null stands for NULL, and undefined for no value at all. */
export type ShownValue = <Text extends string | null | undefined>(
  column: string,
  text: Text,
) => Text | string

/** Masks single values of a tab's table that are shown outside its grid in the same way as the grid does. */
export function useColumnMasking(tabId: string | undefined): ShownValue {
  const { active, style, rules } = usePresentation()
  const result = useSession(({ tabs }) => tabs.find(({ id }) => id === tabId)?.queryResult)
  return useMemo(() => {
    if (!active) return (_column, text) => text
    const columns = result?.columns ?? []
    const masks = detectMaskedColumns(columns, result?.rows ?? [], rules)
    return (column, text) => {
      const index = columns.findIndex(({ name }) => name === column)
      // If the grid has not loaded the column, only its name and this value decide.
      const mask =
        index >= 0
          ? masks.get(index)
          : resolveMaskedColumns([{ name: column }], () => [text], rules).get(0)
      return mask ? maskValue(text, mask.kind, style) : text
    }
  }, [active, style, rules, result])
}
