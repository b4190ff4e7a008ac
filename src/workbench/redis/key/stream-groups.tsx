/*
 * Shows a link with the number of consumer groups of a stream, which opens a table of them in a
 * popover. A stream without groups renders nothing.
 */
import { counted } from '../../../shared/plural'
import type { RedisKeyValue, RedisStreamGroup, RedisValues } from '../../../shared/redis/records'
import { Button } from '../../ui/button'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'

/** Lists the groups that read the stream, and how far they are. */
export function StreamGroups({ data }: { data: RedisKeyValue }) {
  // The cast checks nothing, so the caller must pass the data of a stream; `in` on the next line
  // throws for a value that is not an object.
  const stream = data.value as RedisValues['stream']
  // A missing list and a null one both count as no groups.
  const groups = 'groups' in stream ? (stream.groups ?? []) : []
  if (groups.length === 0) return null
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button type="button" variant="link" className="text-12">
          {counted(groups.length, 'consumer group')}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        aria-label="Consumer groups"
        side="top"
        className="flex max-h-80 w-auto max-w-160 flex-col p-0"
      >
        <DataTable
          ariaLabel="Consumer groups"
          columns={GROUP_COLUMNS}
          rows={groups}
          rowKey={({ name }) => name}
        />
      </PopoverContent>
    </Popover>
  )
}

/**
 * Declared below the component, which is fine because it is read only on rendering, after the
 * module has run.
 */
const GROUP_COLUMNS: readonly DataTableColumn<RedisStreamGroup>[] = [
  { key: 'group', label: 'group', render: ({ name }) => name, titleOf: ({ name }) => name },
  {
    key: 'consumers',
    label: 'consumers',
    align: 'right',
    width: 90,
    render: ({ consumers }) => consumers.toLocaleString(),
  },
  {
    key: 'pending',
    label: 'pending',
    align: 'right',
    width: 80,
    render: ({ pending }) => pending.toLocaleString(),
  },
  {
    key: 'last',
    label: 'last delivered',
    width: 150,
    render: ({ lastDeliveredId }) => lastDeliveredId,
  },
  {
    key: 'lag',
    label: 'lag',
    align: 'right',
    width: 60,
    // Redis may report no lag for a group. The cell then stays without a number, which differs
    // from a lag of 0.
    render: ({ lag }) => lag?.toLocaleString(),
  },
]
