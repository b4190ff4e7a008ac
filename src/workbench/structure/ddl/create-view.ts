import { checkIdent, DdlError, qualifiedName } from '../../../shared/sql/postgres-names'
import { splitSqlStatements } from '../../../shared/sql/split-statements'

export interface CreateViewSpec {
  readonly schema: string
  readonly name: string
  readonly query: string
  readonly materialized?: boolean
  readonly orReplace?: boolean
  readonly withNoData?: boolean
}

export function buildCreateView(spec: CreateViewSpec): string {
  const { materialized = false, orReplace = false, withNoData = false } = spec
  const query = spec.query.trim().replace(/;$/, '').trimEnd()
  if (query === '') throw new DdlError('The view needs a query')
  if (!/^(select|with|values|table)\b/i.test(query)) {
    throw new DdlError('The view query must start with SELECT, WITH, VALUES or TABLE')
  }
  // What follows would run as a statement of its own.
  if (splitSqlStatements(query, 'postgres').length > 1) {
    throw new DdlError('The view query must be a single statement')
  }
  if (materialized && orReplace) {
    throw new DdlError('Materialized views cannot use OR REPLACE')
  }
  const schema = checkIdent(spec.schema, 'Schema')
  const name = qualifiedName(schema, checkIdent(spec.name, 'View name'))
  const what = materialized ? 'MATERIALIZED VIEW' : orReplace ? 'OR REPLACE VIEW' : 'VIEW'
  const after = materialized && withNoData ? '\nWITH NO DATA' : ''
  return `CREATE ${what} ${name} AS\n${query}${after}`
}
