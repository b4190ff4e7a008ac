/*
 * Shows the target of a foreign key as a link that opens the table, or as plain text when the
 * session's schema does not contain that table.
 */
import { ArrowRight } from 'lucide-react'
import { useSession } from '../../store/use-session'
import { findTable } from '../../store/tables/table-key'
import { Button } from '../../ui/button'
import type { ForeignKeyTarget } from '../read-structure'

/** Where a foreign key leads. It opens that table. */
export function FkLink({ target, from }: { target: ForeignKeyTarget; from: string }) {
  const { schema, table, columns } = target
  const isKnown = useSession((session) => findTable(session.schema, schema, table) !== undefined)
  // The schema is named only when it differs from the one the link is shown in: from public,
  // public.users(id) reads "users(id)", and auth.users(id) stays whole.
  const text = `${schema === from ? '' : `${schema}.`}${table}(${columns.join(', ')})`
  if (!isKnown) return <span>→ {text}</span>
  return (
    <Button
      type="button"
      variant="link"
      title={`Open ${schema}.${table}`}
      className="min-w-0 font-mono"
      onClick={() => void useSession.getState().openTable(schema, table)}
    >
      <ArrowRight className="size-3" />
      <span className="truncate">{text}</span>
    </Button>
  )
}
