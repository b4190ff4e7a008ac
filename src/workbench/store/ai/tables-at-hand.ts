// Which tables may a question to a model be about? Where every customer has a schema of his own, each name is
// there thousands of times, and the model would read of other customers' tables.

import type { SchemaTable } from '../../../shared/schema/schema-info'
import { groupBy } from '../../base/group-by'
import { schemaOfSql } from '../tables/schema-of-sql'
import type { Session } from '../session/session'
import { activeTab } from '../tabs/patch-tab'
import { namesIn } from './names-in'

// So many schemas with a table of the same name are copies of one another, and one tells what all are like.
const MOST_ALIKE = 10

type AskingSession = Pick<Session, 'schema' | 'currentSchema' | 'tabs' | 'activeTabId'> &
  Parameters<typeof schemaOfSql>[0]

/**
 * Returns the open table, then the tables of the chosen schema, then the others. A table of another schema is left
 * out if the chosen one has its name too, or if it stands for one of many alike, unless the texts name its schema or
 * the server finds it by its name alone.
 */
export function tablesAtHand(session: AskingSession, texts: readonly string[]): SchemaTable[] {
  const { schema } = session
  if (!schema) return []
  const usual = schemaOfSql(session)
  const chosen = session.currentSchema ?? usual
  const tab = activeTab(session)
  const isOpen = ({ schema, name }: SchemaTable) =>
    tab?.kind === 'table' && schema === tab.tableSchema && name === tab.tableName

  const isNamed = texts.map(namesIn)
  const near = new Set(
    schema.schemas
      .map(({ name }) => name)
      .filter((name) => name === usual || isNamed.some((names) => names(name))),
  )
  const open = schema.tables.filter(isOpen)
  const own = schema.tables.filter((table) => table.schema === chosen && !isOpen(table))
  const taken = new Set([...open, ...own].map(({ name }) => name))
  const isNear = (table: SchemaTable) => near.has(table.schema)
  const others = schema.tables.filter(
    (table) =>
      table.schema !== chosen && !isOpen(table) && (isNear(table) || !taken.has(table.name)),
  )
  const told = new Set(
    [...groupBy(others, ({ name }) => name).values()].flatMap((alike) =>
      alike.length > MOST_ALIKE ? (alike.find(isNear) ?? alike[0]!) : alike,
    ),
  )
  return [...open, ...own, ...others.filter((table) => isNear(table) || told.has(table))]
}
