// How PostgreSQL's programs are called for a backup and for a restore: their arguments, their variables, and
// the command line that the user sees. The password travels in a variable, so that no list of processes and
// no log shows it.

import type { BackupRequest, RestoreRequest } from '../../shared/admin/admin-jobs'
import { isSafeRestoreDatabaseName, UNSAFE_RESTORE_TARGET } from '../../shared/admin/restore-target'
import { doubleQuoted } from '../../shared/sql/double-quoted'
import type { Tool } from './find-tools'
import type { TlsFiles } from './tls-files'

/** The server of a session, as the programs reach it. */
export interface ToolEndpoint {
  readonly host: string // whose name the certificate has to bear
  readonly hostAddress?: string // dialled in its place
  readonly port: number
  readonly user: string
  readonly password: string
  readonly tlsMode: string
  readonly tlsFiles: TlsFiles
}

export interface ToolInvocation {
  readonly tool: Tool
  readonly args: readonly string[]
  readonly variables: Readonly<Record<string, string>>
  readonly display: string
}

const FORMAT_LETTERS = { custom: 'c', plain: 'p', directory: 'd', tar: 't' } as const

/** `writeTo` takes the place of the request's own path, which the user is shown. */
export function dumpInvocation(
  request: BackupRequest,
  endpoint: ToolEndpoint,
  writeTo: string,
): ToolInvocation {
  const { database, format, scope, outputPath, schemas, tables, jobs = 1 } = request
  const argsFor = (file: string) => [
    ...serverArgs(endpoint),
    `--format=${FORMAT_LETTERS[format]}`,
    `--file=${file}`,
    '--verbose',
    ...(scope === 'dataOnly' ? ['--data-only'] : []),
    ...(scope === 'schemaOnly' ? ['--schema-only'] : []),
    ...ownershipArgs(request),
    ...(format === 'plain' && request.gzip ? ['--compress=6'] : []),
    ...(format === 'directory' && jobs > 1 ? [`--jobs=${jobs}`] : []),
    // In quotes a name matches only itself, whatever wildcards and capitals it holds.
    ...schemas.map((schema) => `--schema=${doubleQuoted(schema)}`),
    ...tables.map(({ schema, table }) => `--table=${doubleQuoted(schema)}.${doubleQuoted(table)}`),
  ]
  return {
    tool: 'pg_dump',
    args: argsFor(writeTo),
    variables: { ...serverVariables(endpoint), PGDATABASE: database },
    display: commandLine('pg_dump', argsFor(outputPath)),
  }
}

/** An archive may be restored by psql as well, which then gets it as a script. */
export function restoreInvocation(
  request: RestoreRequest,
  endpoint: ToolEndpoint,
  tool: Tool = request.kind === 'plain' ? 'psql' : 'pg_restore',
): ToolInvocation {
  if (tool === 'pg_restore') return archiveInvocation(request, endpoint)
  const invocation = scriptInvocation(request, endpoint)
  if (request.kind === 'plain') return invocation
  const written = commandLine('pg_restore', archiveScriptArgs(request))
  return { ...invocation, display: `${written} | ${invocation.display}` }
}

/** The script arrives on the standard input, and brings its own COMMIT for a single transaction. */
function scriptInvocation(
  { kind, database, filePath, singleTransaction }: RestoreRequest,
  endpoint: ToolEndpoint,
): ToolInvocation {
  const args = [...serverArgs(endpoint), '--no-psqlrc', '--set=ON_ERROR_STOP=1']
  const asTyped = [
    ...args,
    ...(singleTransaction ? ['--single-transaction'] : []),
    ...(kind === 'plain' ? [`--file=${filePath}`] : []),
  ]
  return {
    tool: 'psql',
    args: [...args, ...(singleTransaction ? ['--command=BEGIN'] : []), '--file=-'],
    variables: {
      ...serverVariables(endpoint),
      PGDATABASE: database,
      PSQLRC: process.platform === 'win32' ? 'NUL' : '/dev/null',
    },
    display: commandLine('psql', asTyped),
  }
}

/** The arguments with which pg_restore writes an archive as a script for psql. */
export function archiveScriptArgs(request: RestoreRequest): string[] {
  return ['--file=-', ...contentArgs(request), '--', request.filePath]
}

function contentArgs(request: RestoreRequest): string[] {
  const { clean, ifExists } = request
  return [
    ...(clean ? ['--clean'] : []),
    ...(clean && ifExists ? ['--if-exists'] : []),
    ...ownershipArgs(request),
  ]
}

function archiveInvocation(request: RestoreRequest, endpoint: ToolEndpoint): ToolInvocation {
  const { database, filePath, singleTransaction, jobs = 1 } = request
  if (!isSafeRestoreDatabaseName(database)) throw new Error(UNSAFE_RESTORE_TARGET)
  const args = [
    ...serverArgs(endpoint),
    `--dbname=${database}`,
    '--verbose',
    ...contentArgs(request),
    ...(singleTransaction ? ['--single-transaction'] : []),
    ...(!singleTransaction && jobs > 1 ? [`--jobs=${jobs}`] : []),
    '--', // a path may begin with a dash
    filePath,
  ]
  return {
    tool: 'pg_restore',
    args,
    variables: { ...serverVariables(endpoint), LC_ALL: 'C' }, // its errors are read
    display: commandLine('pg_restore', args),
  }
}

function serverArgs({ host, port, user }: ToolEndpoint): string[] {
  return [
    `--host=${host}`,
    `--port=${port}`,
    ...(user === '' ? [] : [`--username=${user}`]),
    '--no-password', // nobody is there to be asked
  ]
}

function ownershipArgs({
  noOwner,
  noPrivileges,
}: Pick<BackupRequest, 'noOwner' | 'noPrivileges'>): string[] {
  return [...(noOwner ? ['--no-owner'] : []), ...(noPrivileges ? ['--no-privileges'] : [])]
}

function serverVariables(endpoint: ToolEndpoint): Record<string, string> {
  const { password, hostAddress, tlsMode, tlsFiles } = endpoint
  const { rootCert, cert, key } = tlsFiles
  return {
    PGSSLMODE: tlsMode,
    ...(password !== '' && { PGPASSWORD: password }),
    ...(rootCert !== undefined && { PGSSLROOTCERT: rootCert }),
    ...(cert !== undefined && { PGSSLCERT: cert }),
    ...(key !== undefined && { PGSSLKEY: key }),
    ...(hostAddress !== undefined && { PGHOSTADDR: hostAddress }),
  }
}

/** Returns the command as it could be typed into a shell. */
function commandLine(tool: string, args: readonly string[]): string {
  const quoted = args.map((arg) => {
    return /^[\w@%+=:,./-]+$/.test(arg) ? arg : `'${arg.replaceAll("'", String.raw`'\''`)}'`
  })
  return [tool, ...quoted].join(' ')
}
