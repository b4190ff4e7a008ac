import { lazyNamed } from '../ui/lazy-named'
import { Loading } from '../ui/loading'

/** An editor for SQL. It fills its parent, which gives it a height. */
export const SqlCodeEditor = lazyNamed(
  () => import('./monaco-sql-editor'),
  'MonacoSqlEditor',
  <Loading className="min-h-0">Loading editor…</Loading>,
)
