// Are the texts of a column JSON documents? Then they are exported as JSON, and not as strings.

import { isClickhouseDocument } from '../engines/clickhouse-type'

export function isJsonDocument(typeName = ''): boolean {
  return /^jsonb?$/i.test(typeName) || isClickhouseDocument(typeName)
}
