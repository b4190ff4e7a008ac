/*
 * Shows the templates and data streams in a table, with the document of the selected row below it.
 * The rows come from one reading, which the section bar can repeat. The selection is kept as a key
 * and looked up in the current rows at each render, so it outlives a refresh as long as its row
 * does. An error goes to the error line when there are older rows to keep, and otherwise takes the
 * place of the table's empty text.
 */
import { useState } from 'react'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { ErrorLine } from '../error-line'
import { useReading } from '../../ui/use-reading'
import { SectionBar } from './section-bar'
import { ShownDocument } from './shown-document'
import { readTemplates, type TemplateRow } from './template-rows'

/**
 * One shared array, so that the rows stay the same object from render to render until data
 * arrives.
 */
const NO_ROWS: readonly TemplateRow[] = []

export function TemplatesView() {
  const { data, error, isLoading, reload } = useReading('templates', readTemplates)
  const [selectedKey, setSelectedKey] = useState<string>()
  const rows = data ?? NO_ROWS
  // Gives -1 with nothing selected or when the row is gone after a refresh; the lookup below then
  // yields undefined, which closes the document.
  const selectedIndex = rows.findIndex((row) => keyOf(row) === selectedKey)
  const selected = rows[selectedIndex]
  return (
    <>
      <SectionBar isLoading={isLoading} onRefresh={() => void reload()}>
        <span className="mr-auto truncate text-12 text-fg-2 tabular-nums">
          {rows.length.toLocaleString()} templates and data streams
        </span>
      </SectionBar>
      <ErrorLine>{data && error}</ErrorLine>
      <DataTable
        ariaLabel="Templates and data streams"
        columns={COLUMNS}
        rows={rows}
        rowKey={keyOf}
        selectedIndex={selected ? selectedIndex : null}
        onSelect={(row) => setSelectedKey(keyOf(row) === selectedKey ? undefined : keyOf(row))}
        empty={error ?? (data ? 'No templates or data streams' : 'Loading…')}
      />
      {selected && (
        <ShownDocument
          title={selected.name}
          value={selected.document}
          onClose={() => setSelectedKey(undefined)}
        />
      )}
    </>
  )
}

/**
 * The kind is part of the key because templates of different kinds may share a name: "Index
 * template:logs" and "Component template:logs" are two rows.
 */
function keyOf({ kind, name }: TemplateRow): string {
  return `${kind}:${name}`
}

const COLUMNS: readonly DataTableColumn<TemplateRow>[] = [
  { key: 'kind', label: 'Kind', width: 150, sans: true, render: ({ kind }) => kind },
  {
    key: 'name',
    label: 'Name',
    width: 260,
    render: ({ name }) => name,
    titleOf: ({ name }) => name,
  },
  {
    key: 'patterns',
    label: 'Patterns / indices',
    render: ({ patterns }) => patterns,
    titleOf: ({ patterns }) => patterns,
  },
]
