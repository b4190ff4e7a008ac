// What a saved connection means for the HTTP client: the addresses of the nodes, and how it logs in.

import type {
  ConnectionConfig,
  OpenSearchOptions,
} from '../../shared/connections/connection-config'

export interface OpenSearchConnectionPlan {
  readonly nodes: readonly string[] // the connection's own host first
  readonly headers: Readonly<Record<string, string>>
  readonly basic?: { readonly username: string; readonly password: string }
  readonly sigv4?: {
    readonly region: string
    readonly service: 'es' | 'aoss'
    readonly credentials: {
      readonly accessKeyId: string
      readonly secretAccessKey: string
      readonly sessionToken?: string
    }
  }
}

export function planOpenSearchConnection(config: ConnectionConfig): OpenSearchConnectionPlan {
  const { user, password, opensearch = {} } = config
  const nodes = nodeUrls(config)
  switch (opensearch.auth) {
    case 'apiKey':
      return { nodes, headers: { Authorization: `ApiKey ${apiKeyHeaderValue(opensearch)}` } }
    case 'sigv4':
      return { nodes, headers: {}, sigv4: signerOptions(opensearch) }
    case 'basic':
    case undefined:
      return {
        nodes,
        headers: {},
        ...((user !== '' || password !== '') && { basic: { username: user, password } }),
      }
  }
}

function nodeUrls({ host, port, ssl, opensearch = {} }: ConnectionConfig): string[] {
  const scheme = ssl ? 'https' : 'http'
  const prefix = normalisePathPrefix(opensearch.pathPrefix)
  const address = host.includes(':') && !host.startsWith('[') ? `[${host}]` : host
  const urls = new Set([nodeUrl(`${scheme}://${address}:${port}`, prefix, host)])
  for (const line of opensearch.nodes ?? []) {
    const entry = line.trim()
    if (entry === '') continue
    const hasScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(entry)
    const url = nodeUrl(hasScheme ? entry : `${scheme}://${entry}`, prefix, entry)
    if (ssl && url.startsWith('http:')) {
      throw new Error(
        `"${entry}" would get the login unencrypted. Write it with https://, or turn TLS off.`,
      )
    }
    urls.add(url)
  }
  return [...urls]
}

/** The path under which a proxy serves the cluster; empty for none. */
function normalisePathPrefix(pathPrefix = ''): string {
  const path = pathPrefix.trim().replace(/(?<!\/)\/+$/, '')
  return path === '' || path.startsWith('/') ? path : `/${path}`
}

/** An address with a path of its own keeps that one. */
function nodeUrl(text: string, prefix: string, entry: string): string {
  const url = URL.canParse(text) ? new URL(text) : undefined
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw new Error(`"${entry}" is not a valid node URL`)
  }
  if (prefix && url.pathname === '/') url.pathname = prefix
  return url.href.replace(/\/$/, '')
}

/** Servers hand keys out as "id:key" or already in Base64. */
function apiKeyHeaderValue({ apiKey = '' }: OpenSearchOptions): string {
  const key = apiKey.trim()
  if (!key) throw new Error('An API key is required for API key authentication')
  return key.includes(':') ? Buffer.from(key).toString('base64') : key
}

function signerOptions({
  awsRegion = '',
  awsService = 'es',
  awsAccessKeyId = '',
  awsSecretAccessKey = '',
  awsSessionToken,
}: OpenSearchOptions): OpenSearchConnectionPlan['sigv4'] & {} {
  const region = awsRegion.trim()
  if (!region) throw new Error('An AWS region is required for SigV4 authentication')
  const accessKeyId = awsAccessKeyId.trim()
  if (!accessKeyId || !awsSecretAccessKey) {
    throw new Error('AWS access key id and secret access key are required for SigV4')
  }
  return {
    region,
    service: awsService,
    credentials: {
      accessKeyId,
      secretAccessKey: awsSecretAccessKey,
      ...(awsSessionToken && { sessionToken: awsSessionToken }),
    },
  }
}
