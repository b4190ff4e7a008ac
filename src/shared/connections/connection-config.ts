// What describes a database connection, as the user saves it and as it is opened.
// Every process reads the same declaration, and checks a record where it enters the process.

import { z } from 'zod'
import { Pooling } from './pooling'

export const ConnectionEngine = z.enum([
  'postgres',
  'redis',
  'opensearch',
  'sqlite',
  'mysql',
  'clickhouse',
  'duckdb',
])
export type ConnectionEngine = z.infer<typeof ConnectionEngine>

export const TlsMode = z.enum([
  'disable',
  'prefer',
  'require',
  'verify-ca',
  'verify-full',
  'insecure',
])
export type TlsMode = z.infer<typeof TlsMode>

export const Port = z.int().min(1).max(65_535)

export const ConnectTimeout = z.int().min(1).max(3_600) // seconds

export const ConnectionTls = z.object({
  mode: TlsMode.default('verify-full'),
  // PEM text, read from the picked files just before connecting and never saved
  ca: z.string().optional(),
  cert: z.string().optional(),
  key: z.string().optional(),
  // the files that the user picked
  caFile: z.string().optional(),
  certFile: z.string().optional(),
  keyFile: z.string().optional(),
  servername: z.string().optional(),
})
export type ConnectionTls = z.infer<typeof ConnectionTls>

export const OpenSearchOptions = z.object({
  auth: z.enum(['basic', 'apiKey', 'sigv4']).optional(), // absent means basic
  apiKey: z.string().optional(), // "id:key", or already in Base64
  awsRegion: z.string().optional(),
  awsService: z.enum(['es', 'aoss']).optional(), // absent means es
  awsAccessKeyId: z.string().optional(),
  awsSecretAccessKey: z.string().optional(),
  awsSessionToken: z.string().optional(),
  pathPrefix: z.string().optional(),
  nodes: z.array(z.string()).optional(),
  // say that a secret is saved, in copies that leave the secret out
  hasApiKey: z.boolean().optional(),
  hasAwsSecretAccessKey: z.boolean().optional(),
  hasAwsSessionToken: z.boolean().optional(),
})
export type OpenSearchOptions = z.infer<typeof OpenSearchOptions>

export const RedisOptions = z.object({
  // the login of the sentinels, which do not use the connection's own user and password
  sentinelUser: z.string().optional(),
  sentinelPassword: z.string().optional(),
  hasSentinelPassword: z.boolean().optional(), // in copies that leave the password out
})
export type RedisOptions = z.infer<typeof RedisOptions>

// A saved PostgreSQL connection that a DuckDB session reads as a catalog of its own.
export const DuckdbAttach = z.object({
  alias: z.string().min(1),
  host: z.string().min(1),
  port: Port,
  database: z.string(),
  user: z.string(),
  password: z.string(),
  sslmode: TlsMode.exclude(['insecure']).optional(),
  sslrootcert: z.string().optional(),
})
export type DuckdbAttach = z.infer<typeof DuckdbAttach>

export const DuckdbOptions = z.object({
  files: z.array(z.string().min(1)).max(64).default([]),
  attachConnectionIds: z.array(z.string().min(1)).max(8).optional(),
  attach: z.array(DuckdbAttach).max(8).optional(), // built by the application process alone
  installPostgresExtension: z.boolean().optional(),
  installExcelExtension: z.boolean().optional(),
})
export type DuckdbOptions = z.infer<typeof DuckdbOptions>

export const ConnectionConfig = z.object({
  id: z.string(),
  name: z.string().min(1),
  engine: ConnectionEngine.default('postgres'),
  host: z.string().min(1), // a placeholder for engines that open files
  port: Port,
  database: z.string().default(''), // a path for SQLite and DuckDB, a number for Redis
  user: z.string().default(''),
  password: z.string(),
  ssl: z.boolean().default(false),
  tls: ConnectionTls.optional(),
  readOnly: z.boolean().default(false),
  group: z.string().optional(),
  bootstrapSql: z.string().optional(),
  connectTimeoutSeconds: ConnectTimeout.optional(), // PostgreSQL and MySQL: that the user allows a connect
  opensearch: OpenSearchOptions.optional(),
  duckdb: DuckdbOptions.optional(),
  redis: RedisOptions.optional(),
})
export type ConnectionConfig = z.infer<typeof ConnectionConfig>

export const ConnectResult = z.object({
  serverVersion: z.string(),
  engine: ConnectionEngine.default('postgres'),
  // A new number for each connect: the worker refuses work that was prepared under an older one.
  connectionGen: z.int().min(0).optional(),
  pooling: Pooling.optional(), // absent without a pooler before the server
  backslashEscapes: z.boolean().optional(), // see the same of a query's result
  usesTls: z.boolean().optional(), // what "if available" has led to, where the engine says so
})
export type ConnectResult = z.infer<typeof ConnectResult>
