import type { ComponentType } from 'react'

/** Places in the filter bar, filled when the module of the other subject loads. */
export interface FilterSlots {
  AskFilter?: ComponentType // a view of the table from a question in plain words
}

export const filterSlots: FilterSlots = {}
