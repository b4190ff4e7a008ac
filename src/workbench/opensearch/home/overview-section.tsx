import type { ReactNode } from 'react'
import { DataTable, type DataTableProps } from '../../ui/data-table'
import { SectionHeading } from '../../ui/section-heading'

export interface OverviewSectionProps<Row> extends DataTableProps<Row> {
  title: string
  action: ReactNode // at the right of the title
  page: HTMLElement | null
  children?: ReactNode // below the table
}

/** One of the tables below each other on the first page of a cluster. */
export function OverviewSection<Row>({
  title,
  action,
  children,
  ...table
}: OverviewSectionProps<Row>) {
  return (
    <section>
      <div className={PAGE_WIDE}>
        <SectionHeading action={<span className="text-12 text-fg-2 tabular-nums">{action}</span>}>
          {title}
        </SectionHeading>
      </div>
      <DataTable
        ariaLabel={title}
        fixedWidths
        stripeFill={false}
        className="border-y border-line"
        {...table}
      />
      {children}
    </section>
  )
}

/** For a block that stays as wide as the visible part of the page, even beside a table that is wider. */
export const PAGE_WIDE = 'sticky left-0 w-[100cqw] px-4'
