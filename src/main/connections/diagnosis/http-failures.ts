// Why did ClickHouse or OpenSearch refuse the connection? ClickHouse answers with an error number of its own,
// OpenSearch only with the HTTP status.

import {
  addressNotAllowed,
  databaseNotAllowed,
  serverFull,
  serverNotReady,
  unknownDatabase,
  userNotAllowed,
  wrongPassword,
} from './account-diagnoses'
import { addressOf, type Diagnosis, type Failure } from './failure'

export function diagnoseClickhouse(failure: Failure): Diagnosis | undefined {
  switch (failure.info.code ?? '') {
    case '516':
    case '192':
    case '193':
    case '194':
      return wrongPassword(failure)
    case '195':
      return addressNotAllowed(
        failure,
        'this address',
        'Ask for it to be added to the user’s networks.',
      )
    case '81':
      return unknownDatabase(failure, 'Leave the database empty to use the server’s default.')
    case '497':
      return databaseNotAllowed(failure, 'GRANT SELECT ON … TO …')
    case '202':
      return serverFull(failure, 'It runs as many queries as it may.', 'max_concurrent_queries')
    case '209':
    case '210':
    case '279':
      return serverNotReady(
        failure,
        'The server is not whole',
        'It does not reach the others that it works with.',
      )
  }
  return diagnoseStatus(failure)
}

export function diagnoseOpensearch(failure: Failure): Diagnosis | undefined {
  const { auth } = failure.config.opensearch ?? {}
  const { status } = failure.info
  if ((status === 401 || status === 403) && (auth === 'apiKey' || auth === 'sigv4')) {
    return {
      cause: 'key-rejected',
      title: auth === 'apiKey' ? 'The API key was rejected' : 'AWS refused the signed request',
      detail: `${addressOf(failure.config)} answered, but does not accept this key.`,
      fixes:
        auth === 'apiKey'
          ? [
              'Enter the key again, as “id:key” or as the server gave it.',
              'Check that it has not expired.',
            ]
          : [
              'Check the region, the service and the keys; session tokens expire within hours.',
              'Check this computer’s clock: the signature holds the time.',
              'Ask whether the domain’s access policy allows this identity.',
            ],
      field: 'password',
    }
  }
  return diagnoseStatus(failure)
}

function diagnoseStatus(failure: Failure): Diagnosis | undefined {
  switch (failure.info.status ?? 0) {
    case 401:
      return wrongPassword(failure)
    case 403: {
      const detail = 'The login worked, but this user may not read from the server.'
      return userNotAllowed(
        failure,
        detail,
        'Ask for a role that may read the cluster and its indexes.',
      )
    }
    case 404:
      return {
        cause: 'wrong-service',
        title: 'There is a web server, but not the right one',
        detail: `${addressOf(failure.config)} answered that it does not know this address.`,
        fixes: ['Check the port.', 'Check the path prefix, if the server stands behind a proxy.'],
        field: 'port',
      }
    case 429:
      return serverFull(failure, 'It turns requests away because it has too many.', 'more capacity')
    case 502:
    case 503:
    case 504:
      return serverNotReady(
        failure,
        'The server is not ready',
        'It is starting up, or a proxy before it does not reach it.',
      )
  }
}
