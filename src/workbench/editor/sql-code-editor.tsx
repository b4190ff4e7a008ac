import { lazyNamed } from '../ui/lazy-named'
import { PlainEditor } from './plain-editor'

/** An editor for SQL. It fills its parent, which gives it a height. */
export const SqlCodeEditor = lazyNamed(
  () => import('./monaco-sql-editor'),
  'MonacoSqlEditor',
  PlainEditor,
)
