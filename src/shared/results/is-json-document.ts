// Are the texts of a column JSON documents? Then they are exported as what they say, and not in quotes.

import { isClickhouseDocument } from '../engines/clickhouse-type'

export function isJsonDocument(typeName = ''): boolean {
  return /^jsonb?$/i.test(typeName) || isClickhouseDocument(typeName)
}
