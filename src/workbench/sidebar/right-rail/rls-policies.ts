// Which rows of a table may a role see and write? What PostgreSQL's catalogs say of it.

import { catalogText, run } from '../../base/run-catalog-query'
import { buildRlsEnabledSql, buildRlsPoliciesSql } from '../../store/tables/postgres-table-sql'

export interface RlsPolicy {
  readonly name: string
  readonly cmd: string // ALL, SELECT, INSERT, UPDATE or DELETE
  readonly roles: string
  readonly qual: string // the condition for rows that may be read; empty without one
  readonly withCheck: string // the condition for rows that may be written
  readonly permissive: string
}

export interface RlsRules {
  readonly isOn: boolean // without it no policy has any effect
  readonly policies: readonly RlsPolicy[] // by name
}

export async function readRlsRules(schema: string, table: string): Promise<RlsRules> {
  const policies = buildRlsPoliciesSql(schema, table)
  const enabled = buildRlsEnabledSql(schema, table)
  const rows = await run(policies.sql, policies.params)
  const [state] = await run(enabled.sql, enabled.params)
  return {
    isOn: state?.[0] === true,
    policies: rows.map((row) => {
      const [name = '', cmd = '', roles = '', qual = '', withCheck = '', permissive = ''] =
        row.map(catalogText)
      return { name, cmd, roles, qual, withCheck, permissive }
    }),
  }
}
