/*
 * Shows the aggregations of a search as a table or as JSON, with a switch between the two in the
 * strip above. The table gets its rows from flattenAggregations, which applies the masking
 * function of the documents to keys and figures. The count in the strip is that of the table rows
 * in either view, while the JSON view takes the answer itself.
 */
import { useMemo, useState } from 'react'
import { counted } from '../../../shared/plural'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { Segmented } from '../../ui/segmented'
import { Strip } from '../../ui/strip'
import { useDocumentMasking } from '../documents/document-masking'
import { JsonAnswer } from '../json-answer'
import { flattenAggregations, type AggregationRow } from './aggregation-rows'

const INDENT_PX = 14

export function AggregationsView({ aggs }: { aggs: unknown }) {
  const [view, setView] = useState<'table' | 'json'>('table')
  const { shown } = useDocumentMasking()
  // The masking function is a dependency too, because it shapes the keys, paths and values of the
  // rows.
  const rows = useMemo(() => flattenAggregations(aggs, shown), [aggs, shown])
  return (
    <>
      <Strip className="justify-between bg-background pl-3 text-12 text-fg-2">
        {counted(rows.length, 'row')}
        <Segmented
          ariaLabel="Aggregation view"
          size="sm"
          options={[
            { value: 'table', label: 'Table' },
            { value: 'json', label: 'JSON' },
          ]}
          value={view}
          onChange={setView}
        />
      </Strip>
      {view === 'json' ? (
        <JsonAnswer value={aggs} />
      ) : (
        <DataTable
          ariaLabel="Aggregations"
          columns={AGG_COLUMNS}
          rows={rows}
          rowKey={(_, index) => index}
          empty="No aggregation buckets"
        />
      )}
    </>
  )
}

/**
 * Built once outside the component, so the table gets the same array on each render.
 */
const AGG_COLUMNS: readonly DataTableColumn<AggregationRow>[] = [
  {
    key: 'path',
    label: 'Aggregation',
    width: 170,
    // A row at depth 2 is set in by 28 pixels, which shows what it belongs to.
    render: ({ path, depth }) => (
      <span className="text-fg-2" style={{ paddingLeft: depth * INDENT_PX }}>
        {path}
      </span>
    ),
    titleOf: ({ path }) => path,
  },
  {
    key: 'key',
    label: 'Key',
    width: 150,
    render: ({ key }) => key,
    titleOf: ({ key }) => key ?? undefined,
  },
  {
    key: 'count',
    label: 'Doc count',
    width: 90,
    align: 'right',
    // A null count leaves the cell empty, while 0 is printed.
    render: ({ docCount }) => docCount?.toLocaleString(),
  },
  {
    key: 'value',
    label: 'Value',
    render: ({ value }) => value,
    titleOf: ({ value }) => value ?? undefined,
  },
]
