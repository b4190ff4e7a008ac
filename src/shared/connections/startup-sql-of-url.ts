// A URL of PostgreSQL may set the schema and other settings of its sessions. Without them, an unqualified name would mean
// another table. They become start-up SQL, which the user sees in the form.

import { POSTGRES } from '../engines/sql-dialect'

/** Returns an empty text when the URL sets nothing. */
export function startupSqlOfUrl(parameters: URLSearchParams): string {
  const settings = new Map<string, string>()
  const schema = parameters.get('schema')
  const path = parameters.get('currentSchema') ?? parameters.get('search_path')
  if (schema && schema !== 'public') settings.set('search_path', POSTGRES.quoteIdent(schema))
  if (path && path !== 'public') settings.set('search_path', path)
  const options = parameters.get('options') ?? ''
  for (const [, name, value] of options.matchAll(OPTION)) {
    settings.set(name!, value!.replace(/\\(.)/gs, '$1'))
  }
  const statements = [...settings].map(
    ([name, value]) => `SELECT set_config('${name}', ${POSTGRES.literal(value)}, false);`,
  )
  const others = options.replace(OPTION, '').trim().replace(/\s+/g, ' ') // in one line, or it would end the comment
  return [...statements, ...(others ? [`-- Left out of the URL's options: ${others}`] : [])].join(
    '\n',
  )
}

const OPTION = /(?<!\S)(?:-c\s*|--)([\w.]+)=((?:\\.|[^\s\\])*)/gs
