// Makes the HTTP client for a cluster: it spreads requests over the nodes and signs them where that is asked.

import type { Client } from '@opensearch-project/opensearch'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  buildTlsClientOptions,
  effectiveTlsMode,
  insecureTlsWarning,
  isUnverifiedTlsMode,
  type TlsClientOptions,
} from '../../shared/connections/tls-policy'
import type { OpenSearchConnectionPlan } from './connection-plan'
import { nodeAgent } from './node-agent'

export async function createOpenSearchClient(
  config: ConnectionConfig,
  { nodes, headers, basic, sigv4 }: OpenSearchConnectionPlan,
): Promise<Client> {
  const { Client } = await import('@opensearch-project/opensearch')
  if (isUnverifiedTlsMode(effectiveTlsMode(config))) console.warn(insecureTlsWarning(config.host))
  const ssl = tlsOptions(config, nodes)
  return new Client({
    ...(sigv4 && (await signer(sigv4))),
    nodes: [...nodes],
    // Written here, because the client leaves out a login that has no password.
    headers: { ...headers, ...(basic && { Authorization: basicHeader(basic) }) },
    ...(ssl && { ssl }),
    agent: nodeAgent,
    maxRetries: 0,
  })
}

/** The host's name fits its own certificate only; without one, each node is checked for its own. */
function tlsOptions(
  config: ConnectionConfig,
  nodes: readonly string[],
): TlsClientOptions | undefined {
  const options = buildTlsClientOptions(config)
  if (!options || nodes.length === 1 || config.tls?.servername?.trim()) return options
  const { servername: _ofTheFirstNode, ...others } = options
  return others
}

async function signer({ credentials, ...options }: OpenSearchConnectionPlan['sigv4'] & {}) {
  const { AwsSigv4Signer } = await import('@opensearch-project/opensearch/aws')
  const { Connection, Transport } = AwsSigv4Signer({
    ...options,
    getCredentials: async () => credentials,
  })
  return { Connection, Transport }
}

function basicHeader({ username, password }: { username: string; password: string }): string {
  return `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`
}
