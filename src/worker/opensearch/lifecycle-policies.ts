// The policies by which a cluster rolls, moves and deletes its indexes. OpenSearch and Elasticsearch keep
// them in different plugins, and many clusters have neither.

import { isRecord } from '../../shared/is-record'
import type { OsIlmPolicy } from '../../shared/opensearch/records'
import type { OpenSearchConnection } from './connection'
import { jsonAnswer } from './json-answer'
import { isMissingEndpoint } from './response-error'

const MOST_POLICIES = 1_000 // unasked, the plugin lists the first 20

export async function readLifecyclePolicies(
  connection: OpenSearchConnection,
): Promise<OsIlmPolicy[]> {
  const managed = await readIfPresent(connection, `/_plugins/_ism/policies?size=${MOST_POLICIES}`)
  if (managed) return listOf(managed.policies).map(statePolicyOf)
  const policies = await readIfPresent(connection, '/_ilm/policy')
  return Object.entries(policies ?? {}).map(([name, entry]) => lifecyclePolicyOf(name, entry))
}

/** Undefined where the cluster does not know the path. A refusal is no empty list. */
async function readIfPresent(
  connection: OpenSearchConnection,
  path: string,
): Promise<Record<string, unknown> | undefined> {
  try {
    return jsonAnswer(await connection.read(path))
  } catch (error) {
    if (isMissingEndpoint(error)) return undefined
    throw error
  }
}

function statePolicyOf(entry: Record<string, unknown>): OsIlmPolicy {
  const policy = isRecord(entry.policy) ? entry.policy : undefined
  return {
    name: String(entry._id ?? policy?.policy_id ?? 'unknown'),
    policy: entry.policy ?? entry,
    lastUpdated: typeof policy?.last_updated_time === 'number' ? policy.last_updated_time : null,
  }
}

function lifecyclePolicyOf(name: string, entry: unknown): OsIlmPolicy {
  const { policy, modified_date: date, modified_date_string: text } = isRecord(entry) ? entry : {}
  const written = typeof text === 'string' ? Date.parse(text) : NaN
  return {
    name,
    policy,
    lastUpdated: typeof date === 'number' ? date : Number.isNaN(written) ? null : written,
  }
}

function listOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
