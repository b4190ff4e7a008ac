/*
 * Shows the fields of an index's mapping in a table and sends the selected one to the details
 * panel. A click does two things: it marks the row in local state and writes the field, as a
 * one-row result, to the workbench store. The panel's content is cleared when the tab or the
 * fields change, or when the section goes away.
 */
import { useEffect, useState } from 'react'
import { plural } from '../../../shared/plural'
import { useWorkbench } from '../../store/use-workbench'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { clearInspected } from '../clear-inspected'
import { OsBadge } from '../os-badge'
import type { FieldRow } from './flatten-mapping'

export interface MappingSectionProps {
  tabId: string
  indexName: string
  /**
   * Must stay the same array between renders while the mapping is unchanged: a new one clears the
   * details panel, and new row objects lose the selection.
   */
  fields: readonly FieldRow[]
  empty: string
}

export function MappingSection({ tabId, indexName, fields, empty }: MappingSectionProps) {
  const [selected, setSelected] = useState<FieldRow>()
  // Compares by identity, so a field from an earlier reading is not found and nothing is marked.
  const selectedIndex = selected ? fields.indexOf(selected) : -1
  // Only a cleanup, so nothing happens on mount. Without it the panel would go on showing a field
  // of a mapping that has been replaced.
  useEffect(() => () => clearInspected(tabId), [tabId, fields])

  return (
    <DataTable
      ariaLabel={`Mapping of ${indexName}`}
      columns={COLUMNS}
      rows={fields}
      rowKey={({ path }) => path}
      selectedIndex={selectedIndex < 0 ? null : selectedIndex}
      onSelect={(field, position) => {
        setSelected(field)
        inspectField(tabId, field, position)
      }}
      empty={empty}
    />
  )
}

/** Shows the field in the details panel. */
function inspectField(tabId: string, field: FieldRow, position: number): void {
  // The values are passed on in the order of INSPECTED, which supplies their column names. The
  // position counts from zero, the row number from one.
  const { path, type, depth, properties, multiFields, conflicts } = field
  useWorkbench.getState().setInspectedRow({
    tabId,
    rowNumber: position + 1,
    columnIndex: 0,
    columns: INSPECTED.map(([name, dataTypeName]) => ({ name, dataTypeID: 0, dataTypeName })),
    row: [path, type, depth, properties, multiFields, conflicts],
  })
}

/**
 * Pairs of column name and type label. They are matched to the values in inspectField by position,
 * so both must change together.
 */
const INSPECTED = [
  ['field', 'path'],
  ['type', 'mapping type'],
  ['depth', 'int'],
  ['properties', 'int'],
  ['multi-fields', 'fields'],
  ['conflicts', 'types'],
] as const

const COLUMNS: readonly DataTableColumn<FieldRow>[] = [
  {
    key: 'path',
    label: 'Field',
    width: 280,
    title: 'Field path (nested objects flattened with dots)',
    render: ({ path }) => path,
    titleOf: ({ path }) => path,
  },
  {
    key: 'type',
    label: 'Type',
    width: 140,
    sans: true,
    // Conflicting types take precedence over the single type and turn the badge to a warning, as
    // in "long / text". With neither, the cell stays empty.
    render: ({ type, conflicts }) =>
      (conflicts ?? type) !== null ? (
        <OsBadge tone={conflicts === null ? 'neutral' : 'warn'}>{conflicts ?? type}</OsBadge>
      ) : null,
  },
  {
    key: 'multi',
    label: 'Multi-fields',
    width: 180,
    render: ({ multiFields }) => multiFields,
    // An empty text becomes undefined, so that no blank tooltip is set.
    titleOf: ({ multiFields }) => multiFields || undefined,
  },
  {
    key: 'properties',
    label: 'Properties',
    title: 'Direct sub-properties of an object / nested field',
    // For a field with nothing below it this is false, which React renders as nothing, so no 0
    // appears.
    render: ({ properties }) =>
      properties > 0 && (
        <span className="text-fg-2">
          {properties} {plural(properties, 'property', 'properties')}
        </span>
      ),
  },
]
