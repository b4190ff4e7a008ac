import { expect, test } from 'vitest'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { planOpenSearchConnection } from './connection-plan'

function planOf(settings: object, opensearch: object = {}) {
  const address = { id: '', name: 'a', engine: 'opensearch', host: 'db', port: 9200, password: '' }
  return planOpenSearchConnection(ConnectionConfig.parse({ ...address, ...settings, opensearch }))
}

test('every node gets the scheme and the path of the connection, unless it has its own', () => {
  const nodes = ['db2:9201', ' ', 'http://db3:9200/es/', 'db:9200', 'https://db4']
  expect(planOf({}, { pathPrefix: 'search/', nodes }).nodes).toEqual([
    'http://db:9200/search',
    'http://db2:9201/search',
    'http://db3:9200/es',
    'https://db4/search',
  ])
  expect(planOf({ ssl: true, host: '::1' }, { pathPrefix: '/' }).nodes).toEqual([
    'https://[::1]:9200',
  ])
})

test.each([
  ['basic', { user: 'me' }, {}, { basic: { username: 'me', password: '' } }],
  ['nobody', {}, {}, {}],
  ['a key and its id', {}, { auth: 'apiKey', apiKey: 'id:key' }, 'ApiKey aWQ6a2V5'],
  ['a key as the server gave it', {}, { auth: 'apiKey', apiKey: ' aWQ6 ' }, 'ApiKey aWQ6'],
])('logs in with %s', (_, settings, options, login) => {
  const expected = typeof login === 'string' ? { headers: { Authorization: login } } : login
  expect(planOf(settings, options)).toEqual({ nodes: ['http://db:9200'], headers: {}, ...expected })
})

test.each([
  ['"ftp://db2" is not a valid node URL', {}, { nodes: ['ftp://db2'] }],
  ['"no host" is not a valid node URL', {}, { nodes: ['no host'] }],
  ['"http://db2" would get the login unencrypted', { ssl: true }, { nodes: ['http://db2'] }],
  ['API key is required', {}, { auth: 'apiKey', apiKey: ' ' }],
  ['AWS region is required', {}, { auth: 'sigv4' }],
  ['secret access key are required', {}, { auth: 'sigv4', awsRegion: 'x', awsAccessKeyId: 'a' }],
])('refuses: %s', (refusal, settings, options) => {
  expect(() => planOf(settings, options)).toThrow(refusal)
})
