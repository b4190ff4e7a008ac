// Which columns of a result does presentation mode hide? For tools that draw or copy values as they are.

import { useMemo } from 'react'
import type { MaskedColumns } from '../../shared/masking/masked-columns'
import type { QueryResult } from '../../shared/results/query-result'
import { detectMaskedColumns, NO_MASKS } from '../store/presentation/detect-masked-columns'
import { usePresentation } from '../store/presentation/presentation-config'

export const MASKED_HINT = 'This column is masked in presentation mode.'

export function useMaskedColumns({ columns, rows }: QueryResult): MaskedColumns {
  const { active, rules } = usePresentation()
  return useMemo(
    () => (active ? detectMaskedColumns(columns, rows, rules) : NO_MASKS),
    [active, columns, rows, rules],
  )
}
