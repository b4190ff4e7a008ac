import { useMemo } from 'react'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { counted, plural } from '../../../shared/plural'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from '../../ui/row-window'
import { SectionHeading } from '../../ui/section-heading'

const MOST_ROWS = 8
const COLUMN_PX = 140
const SCROLLBAR_PX = 12

type FileRow = ImportPreviewResult['rows'][number]

export function PreviewRows({ preview }: { preview: ImportPreviewResult }) {
  const columns = useMemo(
    () =>
      preview.columns.map((label, at): DataTableColumn<FileRow> => ({
        key: String(at),
        label,
        title: label,
        ...(at < preview.columns.length - 1 ? { width: COLUMN_PX } : { minWidth: COLUMN_PX }),
        render: (row) => row[at],
        titleOf: (row) => row[at] ?? undefined,
      })),
    [preview],
  )
  const rows = preview.rows.slice(0, MOST_ROWS)
  const linesAbove = preview.csv?.linesAbove ?? 0
  if (rows.length === 0) {
    return <p className="text-fg-2">No data rows found in the first part of the file.</p>
  }
  return (
    <section className="flex min-w-0 flex-col">
      <SectionHeading
        action={
          linesAbove > 0 && (
            <span className="text-12 text-fg-2">
              {counted(linesAbove, 'line')} above the table {plural(linesAbove, 'is', 'are')} not
              imported
            </span>
          )
        }
      >
        First rows of the file
      </SectionHeading>
      <div
        className="flex overflow-hidden rounded-sm border border-line"
        style={{ height: HEADER_HEIGHT_PX + rows.length * ROW_HEIGHT_PX + SCROLLBAR_PX }}
      >
        <DataTable
          fixedWidths
          ariaLabel="First rows of the file"
          columns={columns}
          rows={rows}
          rowKey={(_, index) => index}
        />
      </div>
    </section>
  )
}
