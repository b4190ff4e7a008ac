import type { ComponentProps } from 'react'
import { cn } from '../../ui/cn'
import { CellInput } from './cell-input'

const LIST_ID = 'ketrel-pg-types'

const COMMON_TYPES = [
  ...['text', 'varchar(255)', 'integer', 'bigint', 'smallint', 'serial', 'bigserial', 'boolean'],
  ...['numeric(10, 2)', 'numeric', 'real', 'double precision', 'uuid', 'timestamptz', 'timestamp'],
  ...['date', 'time', 'interval', 'jsonb', 'json', 'bytea', 'char(1)', 'inet', 'cidr', 'macaddr'],
  ...['money', 'text[]', 'integer[]', 'bigint[]', 'uuid[]', 'tsvector', 'xml', 'point'],
  ...['int4range', 'tstzrange'],
]

/** Offers the common types while one types; any other is as good. Needs a `PgTypeDatalist` in the screen. */
export function TypeInput({ className, ...input }: ComponentProps<'input'>) {
  return (
    <CellInput
      list={LIST_ID}
      className={cn('[&::-webkit-calendar-picker-indicator]:hidden!', className)}
      {...input}
    />
  )
}

export function PgTypeDatalist() {
  return (
    <datalist id={LIST_ID}>
      {COMMON_TYPES.map((type) => (
        <option key={type} value={type} />
      ))}
    </datalist>
  )
}
