import { Suspense } from 'react'
import { lazyNamed } from '../ui/lazy-named'
import { Loading } from '../ui/loading'
import type { MonacoSqlEditorProps } from './monaco-sql-editor'

const MonacoSqlEditor = lazyNamed(() => import('./monaco-sql-editor'), 'MonacoSqlEditor')

export type SqlCodeEditorProps = MonacoSqlEditorProps

/** An editor for SQL. It fills its parent, which gives it a height. */
export function SqlCodeEditor(props: SqlCodeEditorProps) {
  return (
    <Suspense fallback={<Loading className="min-h-0">Loading editor…</Loading>}>
      <MonacoSqlEditor {...props} />
    </Suspense>
  )
}
