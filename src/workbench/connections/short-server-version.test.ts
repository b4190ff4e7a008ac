/*
 * Runs shortServerVersion over a table of reported versions: long banners, bare numbers, a word
 * without a number and an empty string.
 */
import { expect, test } from 'vitest'
import { shortServerVersion } from './short-server-version'

test.each([
  ['postgres', 'PostgreSQL 16.2 on x86_64-pc-linux-gnu, compiled by gcc', 'PostgreSQL 16.2'],
  ['mysql', 'MariaDB 10.11.6', 'MariaDB 10.11'],
  ['clickhouse', 'ClickHouse 24.3.2.23', 'ClickHouse 24.3'],
  ['duckdb', '1.1.3', 'DuckDB 1.1'],
  ['redis', '7.2.4', 'Redis 7.2.4'],
  ['redis', 'unknown', 'unknown'],
  ['postgres', '', 'PostgreSQL'],
] as const)('%s reports "%s"', (engine, reported, short) => {
  // DuckDB's 1.1.3 loses its last part because opensFile holds for that engine; Redis keeps 7.2.4
  // whole.
  expect(shortServerVersion(reported, engine)).toBe(short)
})
