/*
 * Reads the row-level security rules of the active tab's table and lists them. RlsPanel takes
 * schema and table from the tab, Rules loads them and holds the state of the reading, and
 * PolicyItem draws one policy. A failed reading has its own state, so it cannot pass for a table
 * without policies.
 */
import { useEffect, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { Badge } from '../../ui/badge'
import { CodeBlock } from '../../ui/code-block'
import { EmptyState } from '../../ui/empty-state'
import { Loading } from '../../ui/loading'
import { Notice } from '../../ui/notice'
import { PanelHeader } from './panel-frame'
import { readRlsRules, type RlsPolicy, type RlsRules } from './rls-policies'

/**
 * The rules exist only in the 'read' state and the message only in 'failed', so the compiler
 * forces a check of the state before either is used.
 */
type Reading =
  | { readonly state: 'loading' }
  | { readonly state: 'failed'; readonly message: string }
  | { readonly state: 'read'; readonly rules: RlsRules }

/** The policies that decide which rows of the table a role may see and write. */
export function RlsPanel() {
  const { schema, table } = useActiveTabSelect((tab) => ({
    schema: tab?.tableSchema ?? '',
    table: tab?.tableName ?? '',
  }))
  // Without a table name Rules is not mounted and nothing is queried. Its key changes with the
  // table, so it starts again at 'loading' instead of showing the previous table's policies under
  // the new name.
  return (
    <>
      <PanelHeader title="Row-level security" hint={`${schema}.${table}`} />
      {table !== '' && <Rules key={`${schema}.${table}`} schema={schema} table={table} />}
    </>
  )
}

function Rules({ schema, table }: { schema: string; table: string }) {
  const [reading, setReading] = useState<Reading>({ state: 'loading' })
  useEffect(() => {
    // Belongs to one run of the effect. A reply that comes after the cleanup is dropped, so a slow
    // answer cannot overwrite a newer one.
    let isWanted = true
    const show = (next: Reading) => isWanted && setReading(next)
    // Both outcomes go through show, so a late failure is dropped just like a late result.
    readRlsRules(schema, table).then(
      (rules) => show({ state: 'read', rules }),
      (error) => show({ state: 'failed', message: errorText(error) }),
    )
    return () => {
      isWanted = false
    }
  }, [schema, table])

  if (reading.state === 'loading') return <Loading>loading policies…</Loading>
  if (reading.state === 'failed') {
    return (
      <Notice tone="danger" className="m-3">
        <strong>The policies could not be read.</strong> {reading.message}
      </Notice>
    )
  }
  const { isOn, policies } = reading.rules
  // An empty list means opposite things depending on the switch: with it on, rows are withheld,
  // and with it off, nothing is restricted.
  if (policies.length === 0)
    return <EmptyState title="No RLS policies" hint={meaningOfNone(isOn)} />
  // Policies can exist while the switch is off. They are still listed, under a warning. PostgreSQL
  // keeps policy names unique within a table, so the name can serve as the key.
  return (
    <div className="min-h-0 flex-1 divide-y divide-line overflow-y-auto">
      {!isOn && (
        <Notice tone="warning" className="m-3">
          Row-level security is off for this table, so these policies have no effect.
        </Notice>
      )}
      {policies.map((policy) => (
        <PolicyItem key={policy.name} policy={policy} />
      ))}
    </div>
  )
}

function meaningOfNone(isOn: boolean): string {
  return isOn
    ? 'Row-level security is on, so only the owner and roles that bypass it see rows.'
    : 'This table is unrestricted by RLS for the current role.'
}

/**
 * Missing catalog values arrive as empty strings, and an empty condition leaves out its block. An
 * INSERT policy, for example, has no USING condition and shows at most WITH CHECK.
 */
function PolicyItem({ policy }: { policy: RlsPolicy }) {
  const { name, cmd, roles, qual, withCheck, permissive } = policy
  return (
    <section className="flex flex-col gap-2 p-3 select-text">
      <div className="flex flex-wrap items-center gap-1.5">
        <h2 className="font-mono text-12 font-semibold wrap-anywhere">{name}</h2>
        <div className="flex min-w-0 grow items-center gap-1.5">
          <Badge>{cmd || 'ALL'}</Badge>
          {permissive === 'PERMISSIVE' && <Badge>Permissive</Badge>}
          <span title={roles} className="ml-auto min-w-0 truncate text-12 text-fg-2">
            {roles}
          </span>
        </div>
      </div>
      {qual && <Expression heading="USING" text={qual} />}
      {withCheck && <Expression heading="WITH CHECK" text={withCheck} />}
    </section>
  )
}

function Expression({ heading, text }: { heading: string; text: string }) {
  return (
    <div className="flex flex-col gap-1">
      <h4 className="text-11 text-fg-2">{heading}</h4>
      <CodeBlock>{text}</CodeBlock>
    </div>
  )
}
