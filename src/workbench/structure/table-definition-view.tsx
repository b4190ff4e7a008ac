// The DDL view of a table tab: the statements that would make its relation again.

import { useEffect, useState } from 'react'
import { SqlCodeEditor } from '../editor/sql-code-editor'
import { loadRelationCreateScript } from './scripts/create-script'
import { buildTableDdlSql, composeTableDdl } from './scripts/postgres-table-definition'
import { errorText } from '../../shared/errors/error-text'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { Badge } from '../ui/badge'
import { CodeBlock } from '../ui/code-block'
import { Loading } from '../ui/loading'
import { Pill } from '../ui/pill'
import { Strip } from '../ui/strip'
import { useCopied } from '../ui/use-copied'
import { ipc } from '../base/ipc'

/**
 * Loads the script that creates the active tab's relation and shows it in a read-only editor, with
 * buttons to copy it or open it for editing. Control runs from TableDefinitionView, which picks
 * the relation, through Definition to useDefinition, whose effect calls loadDefinition. What comes
 * back is one of three states, and the view draws exactly the one it is given. PostgreSQL is asked
 * through a catalog query, the other engines through loadRelationCreateScript.
 */
const TIMEOUT_MS = 15_000

export function TableDefinitionView() {
  const { schema, name } = useActiveTabSelect((tab) => ({
    schema: tab?.kind === 'table' ? tab.tableSchema : undefined,
    name: tab?.kind === 'table' ? tab.tableName : undefined,
  }))
  const engine = useSession((session) => session.activeConfig?.engine ?? 'postgres')
  // Only undefined ends it here; an empty schema name is still passed on.
  if (schema === undefined || name === undefined) return null
  const relation = { schema, name, engine }
  // A change of schema, name or engine mounts a new Definition, which starts at loading instead of
  // showing the last relation's script under the new name.
  return <Definition key={JSON.stringify(relation)} {...relation} />
}

interface Relation {
  readonly schema: string
  readonly name: string
  readonly engine: string
}

function Definition(relation: Relation) {
  const { schema, name } = relation
  const definition = useDefinition(relation)
  return (
    <div className="flex min-h-0 flex-1 flex-col bg-background">
      <Strip className="@container/definition gap-2">
        <h2 className="flex min-w-0 items-baseline gap-1.5 whitespace-nowrap">
          <span className="text-fg-2 @max-[480px]/definition:sr-only">SQL Definition of</span>
          <span className="truncate font-mono text-12">
            {schema}.{name}
          </span>
        </h2>
        <Badge className="@max-[480px]/definition:sr-only">read-only</Badge>
        {definition.state === 'loaded' && <ScriptActions script={definition.script} />}
      </Strip>
      {definition.state === 'loading' && <Loading>building definition…</Loading>}
      {definition.state === 'failed' && (
        <div role="alert" className="flex min-h-0 flex-col gap-2 overflow-auto p-4">
          <h3 className="text-15 font-semibold">could not build definition</h3>
          <CodeBlock>{definition.message}</CodeBlock>
        </div>
      )}
      {definition.state === 'loaded' && (
        <div className="min-h-0 flex-1">
          <SqlCodeEditor
            readOnly
            isDocument
            hideOverviewRuler
            ariaLabel={`Definition of ${schema}.${name}`}
            value={definition.script}
          />
        </div>
      )}
    </div>
  )
}

function ScriptActions({ script }: { script: string }) {
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(script))

  // The store is read at the click, so this component need not follow it. setSql is given no tab,
  // so addTab has to come first for the script to go into the new one.
  function openInEditor() {
    const { addTab, setSql, setEditorExpanded } = useSession.getState()
    addTab()
    setSql(script)
    setEditorExpanded(true)
  }

  return (
    <span className="ml-auto flex shrink-0 gap-1">
      <Pill title="Copy DDL to clipboard" onClick={copy}>
        {isCopied ? 'Copied' : 'Copy'}
      </Pill>
      <Pill title="Open in a new SQL editor tab" onClick={openInEditor}>
        Open in SQL Editor
      </Pill>
    </span>
  )
}

/**
 * The script exists only in the loaded state and the message only in the failed one, so `state`
 * must be checked before either is read.
 */
type LoadedDefinition =
  | { readonly state: 'loading' }
  | { readonly state: 'loaded'; readonly script: string }
  | { readonly state: 'failed'; readonly message: string }

function useDefinition({ schema, name, engine }: Relation): LoadedDefinition {
  const [definition, setDefinition] = useState<LoadedDefinition>({ state: 'loading' })
  // Refreshing the tab reads the definition again as well, and keeps the old one meanwhile.
  const refreshedAt = useActiveTabSelect((tab) => tab?.runStartedAt)
  useEffect(() => {
    // Each run of the effect has its own flag. If a refresh starts a second load while the first
    // is under way, the cleanup clears the first one's flag, and its answer is dropped even when
    // it arrives last. The same holds after unmounting.
    let isWanted = true
    const show = (loaded: LoadedDefinition) => isWanted && setDefinition(loaded)
    // A failed refresh replaces the script that was in view with the message.
    loadDefinition({ schema, name, engine }).then(
      (script) => show({ state: 'loaded', script }),
      (error: unknown) => show({ state: 'failed', message: errorText(error) }),
    )
    return () => {
      isWanted = false
    }
  }, [schema, name, engine, refreshedAt])
  return definition
}

/**
 * Being async, it turns an error thrown while building or composing the SQL into a rejection too,
 * so the caller's one error handler covers every step.
 */
async function loadDefinition({ schema, name, engine }: Relation): Promise<string> {
  if (engine === 'postgres') {
    const { sql, params } = buildTableDdlSql(schema, name)
    // The limit is in milliseconds, so this query gets 15 seconds. The other engines' path below
    // passes none.
    const { rows } = await ipc.query.sideband(sql, params, { timeoutMs: TIMEOUT_MS })
    return composeTableDdl(schema, name, rows)
  }
  // Read once at the time of the load: a later change of the schema does not by itself build the
  // script again. The schema is needed only for the relation's kind, and one that is not listed is
  // taken for a table.
  const { schema: database } = useSession.getState()
  const relation = database?.tables.find((table) => table.schema === schema && table.name === name)
  // However many blank lines the script ends with, exactly one line break is left.
  return `${(await loadRelationCreateScript(schema, name, relation?.kind ?? 'table')).trimEnd()}\n`
}
