import { useEffect, useState } from 'react'
import { readStructure, type CatalogColumn } from '../read-structure'
import type { TableName } from '../inputs/table-chooser'

export type WritableColumns =
  | { readonly state: 'none' } // no table is chosen
  | { readonly state: 'loading' }
  | { readonly state: 'loaded'; readonly columns: readonly CatalogColumn[] }
  | { readonly state: 'failed'; readonly message: string }

/** The columns of a table for which the server takes values. */
export function useWritableColumns(table: TableName | null): WritableColumns {
  const [loaded, setLoaded] = useState<{ table: TableName; columns: WritableColumns }>()
  useEffect(() => {
    if (!table) return
    let isWanted = true
    void readStructure(table.schema, table.name).then((read) => {
      if (!isWanted) return
      const columns: WritableColumns =
        read.state === 'failed'
          ? read
          : { state: 'loaded', columns: read.structure.columns.filter(isWritable) }
      setLoaded({ table, columns })
    })
    return () => {
      isWanted = false
    }
  }, [table])
  if (!table) return NONE
  return loaded?.table === table ? loaded.columns : LOADING
}

const NONE: WritableColumns = { state: 'none' }
const LOADING: WritableColumns = { state: 'loading' }

function isWritable({ generated }: CatalogColumn): boolean {
  return !generated.startsWith('GENERATED ALWAYS')
}
