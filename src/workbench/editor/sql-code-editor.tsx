import { Suspense } from 'react'
import { lazyNamed } from '../ui/lazy-named'
import { Loading } from '../ui/loading'
import type { MonacoSqlEditorProps } from './monaco-sql-editor'

const load = () => import('./monaco-sql-editor')
const MonacoSqlEditor = lazyNamed(load, 'MonacoSqlEditor')

/** The library is large. Fetched while a server answers, it keeps nobody waiting. */
export function fetchSqlEditor(): void {
  load().catch(() => undefined) // showing the editor tries again, and tells
}

export type SqlCodeEditorProps = MonacoSqlEditorProps

/** An editor for SQL. It fills its parent, which gives it a height. */
export function SqlCodeEditor(props: SqlCodeEditorProps) {
  return (
    <Suspense fallback={<Loading className="min-h-0">Loading editor…</Loading>}>
      <MonacoSqlEditor {...props} />
    </Suspense>
  )
}
