import dns from 'node:dns'
import { afterEach, expect, test, vi, type MockInstance } from 'vitest'
import { expectedAuthorization } from '../../../tests/support/aws-signature'
import {
  startOpenSearch,
  type OpenSearchServerOptions,
  type PreparedAnswer,
} from '../../../tests/support/opensearch-server'
import { startWorker } from '../../../tests/support/worker'
import type {
  ConnectionConfig,
  OpenSearchOptions,
} from '../../shared/connections/connection-config'
import { OpenSearchDriver } from './opensearch-driver'

interface OpenOptions extends OpenSearchServerOptions {
  settings?: Partial<ConnectionConfig>
  maxResponseBytes?: number
  timeoutMs?: number
}

async function open(answers: PreparedAnswer[] = [], options: OpenOptions = {}) {
  const cluster = await startOpenSearch(answers, options)
  const driver = new OpenSearchDriver(options)
  await driver.connect({ ...cluster.config, ...options.settings }, options.timeoutMs)
  return { cluster, driver }
}

const anything = { index: 'logs', body: '', size: 10 }

afterEach(() => void vi.useRealTimers())

test('connects only to a server that says its version, and sends the login', async () => {
  const { cluster, driver } = await open([], { settings: { user: 'jürgen', password: '' } })
  const login = Buffer.from('jürgen:').toString('base64')
  expect(cluster.lastAsked(/^GET \/$/)!.headers.authorization).toBe(`Basic ${login}`)
  cluster.answers.push([/^GET \/$/, { text: '<html>', type: 'text/html' }])
  await expect(driver.connect(cluster.config)).rejects.toThrow('it is not OpenSearch')
  await expect(driver.overview()).rejects.toThrow('not connected')
})

test('asks the nodes in turn, and checks the certificate of each for its own name', async () => {
  const tls = [
    { cert: ofLocalhost, key: keyOfLocalhost },
    { cert: ofAddress, key: keyOfAddress },
  ] as const
  const cluster = await startOpenSearch([], { tls })
  const driver = new OpenSearchDriver()
  await driver.connect({
    ...cluster.config,
    host: 'localhost',
    opensearch: { nodes: [cluster.secondNode] },
    tls: { mode: 'verify-full', ca: `${ofLocalhost}\n${ofAddress}` },
  })
  for (const _ of [1, 2]) await driver.request({ method: 'GET', path: '/' })
  const asked = cluster.asked.filter(({ method }) => method === 'GET')
  expect(asked.map(({ node }) => node)).toEqual([0, 1, 0])
})

test('says why a name of several addresses cannot be reached', async () => {
  const { config } = await startOpenSearch()
  const addresses = [
    { address: '::1', family: 6 },
    { address: '127.0.0.1', family: 4 },
  ]
  const lookup = vi.spyOn(dns, 'lookup') as unknown as MockInstance
  lookup.mockImplementation((_host, _options, done: (error: null, found: object[]) => void) =>
    done(null, addresses),
  )
  const gone = new OpenSearchDriver().connect({ ...config, host: 'localhost', port: 1 })
  await expect(gone).rejects.toThrow('connect ECONNREFUSED 127.0.0.1:1')
  lookup.mockRestore()
})

test('passes over a node that takes requests and says nothing, and repeats no search', async () => {
  const found = { json: { hits: { hits: [] } } }
  const cluster = await startOpenSearch([
    [/slow\/_search/, { ...found, stalls: true }],
    [/_search/, found],
  ])
  cluster.silentNodes.add(0)
  const driver = new OpenSearchDriver()
  const startedAt = performance.now()
  await driver.connect({ ...cluster.config, opensearch: { nodes: [cluster.secondNode] } })
  for (const _ of [1, 2, 3]) await driver.search(anything)
  expect(performance.now() - startedAt).toBeLessThan(5_000)
  const slow = driver.search({ ...anything, index: 'slow', timeoutMs: 200 })
  await expect(slow).rejects.toThrow('timed out')
  const searches = cluster.asked.filter(({ path }) => path.endsWith('_search'))
  expect(searches.map(({ node, path }) => `${node} ${path}`)).toEqual(
    ['1 /logs/_search', '1 /logs/_search', '1 /logs/_search'].concat('1 /slow/_search'),
  )
})

test('goes on with the other node while one cannot be reached', async () => {
  const cluster = await startOpenSearch([[/_doc/, { json: { result: 'created' } }]])
  const driver = new OpenSearchDriver()
  const [dead, alive] = ['127.0.0.1:1', `127.0.0.1:${cluster.config.port}`]
  await driver.connect({ ...cluster.config, opensearch: { nodes: [dead] } })
  await driver.request({ method: 'POST', path: '/logs/_doc', body: '{}' })
  await driver.connect({ ...cluster.config, port: 1, opensearch: { nodes: [alive] } })
  await driver.request({ method: 'POST', path: '/logs/_doc', body: '{}' })
  expect(cluster.asked.filter(({ method }) => method === 'POST')).toHaveLength(2)
  const gone = driver.connect({ ...cluster.config, port: 1, opensearch: { nodes: [dead] } })
  await expect(gone).rejects.toThrow('ECONNREFUSED')
})

test.each([
  ['GET', {}, '5fa00fa31553b73ebf1942676e86291e8372ff2a2260956d9b8aae1d763fbf31'],
  ['POST', {}, '5da7c1a2acd57cee7505fc6676e4e544621c30862966e37dddb68e92efbe5d6b'],
  [
    'GET',
    { Param2: 'value2', Param1: 'value1' },
    'b97d918cfa904a5beff61c982a1b6f458b799221646efd99d3219ec94cdf2500',
  ],
])('published signature of %s / %j', (method, query, signature) => {
  const scope = 'AKIDEXAMPLE/20150830/us-east-1/service/aws4_request'
  const authorization = `AWS4-HMAC-SHA256 Credential=${scope}, SignedHeaders=host;x-amz-date, Signature=${signature}`
  const headers = { host: 'example.amazonaws.com', 'x-amz-date': '20150830T123600Z', authorization }
  const request = { method, path: '/', query, headers, body: '' }
  expect(expectedAuthorization(request, secret)).toBe(authorization)
})

const secret = 'wJalrXUtnFEMI/K7MDENG+bPxRfiCYEXAMPLEKEY'

test('signs requests for AWS, whose serverless service answers only for its indexes', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2015, 7, 30, 12, 36) })
  const cluster = await startOpenSearch([
    [/^GET \/(_cluster\/health)?$/, { status: 404, text: '' }],
    [/_search$/, { json: { hits: { hits: [] } } }],
  ])
  const driver = new OpenSearchDriver()
  const opensearch: OpenSearchOptions = {
    ...({ auth: 'sigv4', awsRegion: 'us-east-1', awsService: 'aoss' } as const),
    awsAccessKeyId: 'AKIDEXAMPLE',
    awsSecretAccessKey: secret,
    awsSessionToken: 'token',
  }
  await driver.connect({ ...cluster.config, opensearch })
  expect(await driver.overview()).toMatchObject({ version: 'serverless', indices: [{}] })
  await driver.search({ ...anything, index: 'logs-*, größe', body: '{"query":{}}' })
  for (const request of cluster.asked) {
    expect(request.headers).toMatchObject({
      authorization: expectedAuthorization(request, secret),
      'x-amz-date': '20150830T123600Z',
      'x-amz-security-token': 'token',
    })
  }
  expect(cluster.asked).toHaveLength(3)
})

test('cancels a request and its tasks on the cluster, wherever the answer has got to', async () => {
  const tasks = {
    'n:1': { headers: { 'X-Opaque-Id': 'ketrel-s1' } },
    'n:2': { headers: { 'X-Opaque-Id': 'ketrel-s10' } },
  }
  const { cluster, driver } = await open([
    [/_search$/, { json: { hits: { hits: [] } }, stalls: true }],
    [/^GET \/_tasks$/, { json: { nodes: { n: { tasks } } } }],
  ])
  const cancelled = expect(driver.search({ ...anything, requestId: 's1' })).rejects.toThrow(
    'request cancelled',
  )
  await vi.waitFor(() => expect(cluster.lastAsked(/_search/)).toBeDefined())
  expect(cluster.lastAsked(/_search/)!.headers['x-opaque-id']).toBe('ketrel-s1')
  await driver.cancel('s1')
  await cancelled
  expect(cluster.asked.filter(({ path }) => path.includes('_cancel'))).toMatchObject([
    { method: 'POST', path: '/_tasks/n%3A1/_cancel' },
  ])

  const left = expect(driver.search(anything)).rejects.toThrow('request cancelled')
  await vi.waitFor(() => expect(cluster.asked.at(-1)!.path).toBe('/logs/_search'))
  await driver.disconnect()
  await left
})

test('the time-out covers the whole answer', async () => {
  const { driver } = await open([[/slow/, { text: '{"a":1}', stalls: true }]], { timeoutMs: 300 })
  const slow = { method: 'GET', path: '/slow' }
  await expect(driver.request(slow)).rejects.toMatchObject({
    message: 'request timed out after 0 s',
    code: 'REQUEST_TIMED_OUT', // for which the page warns that a write may still be carried out
  })
  await expect(driver.request({ ...slow, timeoutMs: 1_500 })).rejects.toThrow('after 2 s')
})

test('drops an answer that would fill the memory', async () => {
  const text = JSON.stringify('é'.repeat(524_287)) // exactly 1 MB
  const { driver } = await open(
    [
      [/fits/, { text }],
      [/large/, { text: `${text} ` }],
    ],
    { maxResponseBytes: 1_048_576 },
  )
  const fits = await driver.request({ method: 'GET', path: '/fits' })
  expect(fits.body).toBe('é'.repeat(524_287))
  await expect(driver.request({ method: 'GET', path: '/large' })).rejects.toThrow(
    'The response is larger than 1 MB and was dropped.',
  )
})

test('reaches the worker: tests a connection, reads the cluster, and survives a refusal', async () => {
  const reason = 'no such index [econnreset]'
  const error = { type: 'index_not_found_exception', root_cause: [{ type: 'x', reason }] }
  const { config } = await startOpenSearch([[/_search$/, { status: 404, json: { error } }]])
  const worker = await startWorker()
  try {
    const tested = await worker.ask('testConnect', { config })
    expect(tested).toMatchObject({ serverVersion: '2.4.1', clusterStatus: 'yellow' })
    await expect(worker.ask('osAliases', {})).rejects.toThrow('No database is open')
    expect(await worker.ask('osCancel', { requestId: 'x' })).toMatchObject({ kind: 'cancelled' })
    await worker.ask('connect', { config })
    const { info } = await worker.ask('osOverview', {})
    expect(info).toMatchObject({ clusterName: 'test', health: 'yellow', nodes: 2 })
    const refused = await worker.post({ kind: 'osSearch', id: 's', index: 'econnreset', body: '' })
    expect(refused).toEqual({
      kind: 'error',
      id: 's',
      message: `index_not_found_exception: [x] Reason: ${reason}`,
      info: { status: 404, name: 'ResponseError' }, // and not that the connection is lost
    })
    await expect(worker.ask('osDeleteIndex', { name: 'logs-*' })).rejects.toThrow('wildcards')
  } finally {
    await worker.stop()
  }
})

// Signed by themselves for localhost and for 127.0.0.1, good for a hundred years.
const ofLocalhost = `-----BEGIN CERTIFICATE-----
MIIBjzCCATWgAwIBAgIUPvKaag8IRaRS/gfnCieXiU7nNTYwCgYIKoZIzj0EAwIw
ETEPMA0GA1UEAwwGbm9kZS1hMCAXDTI2MTIyNjIwMTAwOFoYDzIxMjYxMjAyMjAx
MDA4WjARMQ8wDQYDVQQDDAZub2RlLWEwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNC
AATKxYJN4tIWBiNQyXBvglt6tuhE7ANupgLigSLke3dNKPSKq8boV5SouTUndrZT
jywX73+eXihz/wyG8oglSIPmo2kwZzAdBgNVHQ4EFgQUcOd2vbwvqlcXlG0CWX4S
DPAH5xkwHwYDVR0jBBgwFoAUcOd2vbwvqlcXlG0CWX4SDPAH5xkwDwYDVR0TAQH/
BAUwAwEB/zAUBgNVHREEDTALgglsb2NhbGhvc3QwCgYIKoZIzj0EAwIDSAAwRQIh
AOnFquc4DRXFOWz9m8Nt1xulrA3C5dlU87OiIS5f0SY0AiB5tOe479XYuKD7U7ci
PUogj1eg3J8cK4kB6GvOIsOUeQ==
-----END CERTIFICATE-----`
const keyOfLocalhost = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgXpx0CMBHb3UTnKea
orr5AjO8yTnWixbhFbt2zKU3FqqhRANCAATKxYJN4tIWBiNQyXBvglt6tuhE7ANu
pgLigSLke3dNKPSKq8boV5SouTUndrZTjywX73+eXihz/wyG8oglSIPm
-----END PRIVATE KEY-----`
const ofAddress = `-----BEGIN CERTIFICATE-----
MIIBizCCATCgAwIBAgIUCC/mV/+ByVEPc2DVLZjbKyP14RwwCgYIKoZIzj0EAwIw
ETEPMA0GA1UEAwwGbm9kZS1iMCAXDTI2MTIyNjIwMTAwOFoYDzIxMjYxMjAyMjAx
MDA4WjARMQ8wDQYDVQQDDAZub2RlLWIwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNC
AASzlhNOrmC/57hWZpXpQVcr+EfGYAAzLfBczxQdWJr6NqtmW3F9q+XtOsEOp5W1
2j+cpNDVfD4QZXzoj714kX5Wo2QwYjAdBgNVHQ4EFgQU3qCvq/ZwAnU7w/Ej29Em
/B8RYKkwHwYDVR0jBBgwFoAU3qCvq/ZwAnU7w/Ej29Em/B8RYKkwDwYDVR0TAQH/
BAUwAwEB/zAPBgNVHREECDAGhwR/AAABMAoGCCqGSM49BAMCA0kAMEYCIQD3gtWI
bxucebv6TaPjf/CVuoT5QCYVECL7+E7YcIK47QIhANvhrGslqCV5amArhceDMnNy
30l9GeQs0LcXnIx/eSr2
-----END CERTIFICATE-----`
const keyOfAddress = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgj5LS1CpsH2oeRVTF
OAKA7TD/GD18lGHIq5cHl7LXnz2hRANCAASzlhNOrmC/57hWZpXpQVcr+EfGYAAz
LfBczxQdWJr6NqtmW3F9q+XtOsEOp5W12j+cpNDVfD4QZXzoj714kX5W
-----END PRIVATE KEY-----`
