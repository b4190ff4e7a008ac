// Which engines the worker speaks, and the driver that each of them gets.

import type { ConnectionEngine } from '../shared/connections/connection-config'
import type { EngineDriver, SqlEngineDriver } from './driver'
import { ClickhouseDriver } from './clickhouse/clickhouse-driver'
import { DuckdbDriver } from './duckdb/duckdb-driver'
import { MysqlDriver } from './mysql/mysql-driver'
import { OpenSearchDriver } from './opensearch/opensearch-driver'
import { PostgresDriver } from './postgres/postgres-driver'
import { RedisDriver } from './redis/redis-driver'
import { SqliteDriver } from './sqlite/sqlite-driver'

/**
 * The values are functions, so a driver is made only when it is asked for. With `satisfies`, an
 * engine without an entry fails to compile, while each entry keeps its own driver class for
 * DriverOf to read.
 */
const newDriver = {
  postgres: () => new PostgresDriver(),
  mysql: () => new MysqlDriver(),
  sqlite: () => new SqliteDriver(),
  duckdb: () => new DuckdbDriver(),
  clickhouse: () => new ClickhouseDriver(),
  opensearch: () => new OpenSearchDriver(),
  redis: () => new RedisDriver(),
} satisfies Record<ConnectionEngine, () => EngineDriver>

export type DriverOf<Name extends ConnectionEngine> = ReturnType<(typeof newDriver)[Name]>

/**
 * Returns a new instance on each call, so two callers never share one. The cast is needed because
 * TypeScript does not narrow a call through a generic key to that one entry.
 */
export function createDriver<Name extends ConnectionEngine>(engine: Name): DriverOf<Name> {
  return newDriver[engine]() as DriverOf<Name>
}

/**
 * Goes by the member `query`, so a driver without SQL must not have one of that name.
 */
export function isSqlDriver(driver: EngineDriver | undefined): driver is SqlEngineDriver {
  return driver !== undefined && 'query' in driver
}
