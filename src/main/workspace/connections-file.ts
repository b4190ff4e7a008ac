// The connections that a team shares, written by hand. They hold no passwords: everybody keeps their own.

import { z } from 'zod'
import { ConnectionEngine, Port, TlsMode } from '../../shared/connections/connection-config'
import { opensFile } from '../../shared/engines/engine-facts'
import { isRecord } from '../../shared/is-record'
import { ConnectionTag } from '../../shared/settings/settings-shape'

/**
 * One leading letter or digit plus up to 63 more characters gives the maximum of 64. A colon is
 * not among them, so an id cannot run into the ":password" endings that profile-passwords.ts
 * appends.
 */
const PROFILE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/

/**
 * A strict object, so an unknown key fails the whole entry. Host may be left out only for engines
 * that open a file.
 */
export const WorkspaceProfile = z
  .strictObject({
    id: z.string().regex(PROFILE_ID, 'id: letters, digits, . _ - (max 64)'),
    name: z.string().min(1).max(120),
    engine: ConnectionEngine.default('postgres'),
    host: z.string().max(500).optional(),
    port: z.union([Port, z.string().max(100)]).optional(),
    database: z.string().max(2_000).default(''),
    user: z.string().max(500).default(''),
    ssl: z.boolean().default(false),
    tlsMode: TlsMode.optional(),
    readOnly: z.boolean().default(false),
    tag: ConnectionTag.optional(),
    group: z.string().max(120).optional(),
    bootstrapSql: z.string().max(10_000).optional(),
  })
  .refine(({ engine, host }) => host !== undefined || opensFile(engine), {
    path: ['host'],
    message: 'is missing',
  })
export type WorkspaceProfile = z.infer<typeof WorkspaceProfile>

interface Connections {
  readonly profiles: WorkspaceProfile[]
  readonly problems: string[]
}

/** Returns the profiles that can be used, and names what is wrong with the others. */
export function parseConnectionsFile(text: string): Connections {
  const broken = (problem: string) => ({ profiles: [], problems: [problem] })
  let file: unknown
  try {
    file = JSON.parse(text)
  } catch {
    return broken('connections.json is not valid JSON')
  }
  if (!isRecord(file)) return broken('connections.json must be an object')
  const { version, connections } = file
  if (version !== 1) {
    // JSON.stringify keeps the quotes of a string, so "1" is told apart from 1. For a missing
    // version it returns undefined, which reads as none.
    const found = JSON.stringify(version) ?? 'none'
    return broken(`connections.json has version ${found}; this build reads version 1`)
  }
  if (!Array.isArray(connections)) {
    return broken('connections.json: "connections" must be an array')
  }
  const profiles = new Map<string, WorkspaceProfile>()
  const problems: string[] = []
  for (const [index, entry] of (connections as unknown[]).entries()) {
    const problem = addProfile(entry, profiles)
    // The index is the zero-based position in the file: a bad third entry is named connections[2].
    if (problem) problems.push(`connections[${index}]: ${problem}`)
  }
  return { profiles: [...profiles.values()], problems }
}

function addProfile(entry: unknown, profiles: Map<string, WorkspaceProfile>): string | undefined {
  // Tested before the schema, which would refuse the key too, but without saying why.
  if (isRecord(entry) && 'password' in entry) {
    return 'passwords must not be stored in .ketrel/ — profile skipped'
  }
  const parsed = WorkspaceProfile.safeParse(entry)
  if (!parsed.success) {
    // Only the first issue is told. A missing host gives "host is missing"; an issue with the
    // entry as a whole has an empty path and starts with "profile".
    const [issue] = parsed.error.issues
    return `${issue?.path.join('.') || 'profile'} ${issue?.message || 'invalid'}`
  }
  const { id } = parsed.data
  // The first entry with an id wins.
  if (profiles.has(id)) return `duplicate id "${id}" skipped`
  profiles.set(id, parsed.data)
  return undefined
}
