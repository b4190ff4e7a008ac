// Why was the server not reached? It may be its name, its port, or something on the way to it.

import { agreesOnTls, ENGINES } from '../../../shared/engines/engine-facts'
import { serverNotReady } from './account-diagnoses'
import {
  addressOf,
  type Diagnosis,
  type Failure,
  fixes,
  isThisMachine,
  localNetworkConsent,
  typingSlip,
} from './failure'
import { WRONG_SERVICE } from './failure-code'
import { noTls } from './tls-failures'

const VPN = 'If the server is in a private network, connect to its VPN first.'

export function diagnoseNetwork(failure: Failure): Diagnosis | undefined {
  const { host, port } = failure.config
  switch (failure.code ?? '') {
    case 'ENOTFOUND':
      return {
        cause: 'host-not-found',
        title: 'The host was not found',
        detail: `There is no address for the name “${host}”.`,
        fixes: [typingSlip(host) ?? 'Check the spelling of the host.', VPN],
        field: 'host',
      }
    case 'EAI_AGAIN':
      return {
        cause: 'names-unavailable',
        title: 'The host name could not be looked up',
        detail: `Nobody answered when this computer asked for the address of “${host}”.`,
        fixes: ['Check that this computer is online.', 'Try again in a moment.', VPN],
        field: 'host',
      }
    case 'ECONNREFUSED':
      return {
        cause: 'port-closed',
        title: 'Nothing is listening on this port',
        detail: `“${host}” can be reached, but it accepts no connections on port ${port}.`,
        fixes: fixes(
          usualPort(failure),
          'Check that the server is running.',
          listensOnlyLocally(failure),
        ),
        field: 'port',
      }
    case 'ETIMEDOUT':
      if (failure.info.reached === 'login') return fellSilent(failure)
      if (hasAgreedOnTls(failure)) return sleeps(failure)
      return failure.reached ? saysNothing(failure) : noAnswer(failure)
    case 'EHOSTUNREACH':
    case 'ENETUNREACH':
    case 'ENETDOWN':
    case 'EADDRNOTAVAIL':
      return {
        cause: 'no-route',
        title: 'There is no way to the server',
        detail: `This computer’s network does not lead to “${host}”.`,
        fixes: fixes('Check that this computer is online.', localNetworkConsent(), VPN),
        field: 'host',
      }
    case 'EACCES':
    case 'EPERM':
      return {
        cause: 'blocked-here',
        title: 'This computer blocks the connection',
        detail: `The system did not let Ketrel connect to ${addressOf(failure.config)}.`,
        fixes: ['Allow Ketrel in this computer’s firewall or security software.'],
      }
    case 'ECONNRESET':
    case 'EPIPE':
    case 'ECONNABORTED':
      return hungUp(failure)
    case WRONG_SERVICE:
    case 'HPE_INVALID_CONSTANT':
      return wrongService(failure)
  }
}

function fellSilent(failure: Failure): Diagnosis {
  const detail = 'It took the login. It may be busy, or a pooler before it has no session left.'
  return serverNotReady(failure, 'The server stopped answering', detail)
}

/** PostgreSQL and MySQL agree on TLS in their own ways, so whoever has done that speaks the protocol. */
function hasAgreedOnTls({ config, info, reached }: Failure): boolean {
  return info.reached === 'tls' || (reached === 'tls' && agreesOnTls(config.engine))
}

function sleeps(failure: Failure): Diagnosis {
  const detail = 'It is there, but did not finish the login. A hosted database may be waking up.'
  return serverNotReady(failure, 'The server is not ready yet', detail)
}

function noAnswer({ config }: Failure): Diagnosis {
  return {
    cause: 'no-answer',
    title: 'The server did not answer',
    detail: `${addressOf(config)} stayed silent. A firewall on the way often looks like this.`,
    fixes: [
      'Check the host and the port.',
      VPN,
      'Ask whether a firewall or an allow list must let your address in.',
    ],
    field: 'host',
  }
}

function saysNothing(failure: Failure): Diagnosis {
  if (expectsNoTls(failure)) return noTls(failure)
  return {
    cause: 'no-answer',
    title: 'The server did not answer',
    detail: `${addressOf(failure.config)} took the connection, and then stayed silent.`,
    fixes: fixes(
      'Try again in a moment: the server may be busy or starting.',
      usualPort(failure),
      'Check that the engine chosen above is the right one.',
    ),
    field: 'port',
  }
}

function hungUp(failure: Failure): Diagnosis {
  const { config } = failure
  if (expectsNoTls(failure)) return noTls(failure)
  const mayNeedTls = !config.ssl && ENGINES[config.engine].startsWithTls
  return {
    cause: 'hung-up',
    title: 'The server hung up',
    detail: `${addressOf(config)} took the connection and closed it without a word.`,
    fixes: fixes(
      mayNeedTls && 'Turn TLS on: a server that insists on it does this.',
      usualPort(failure),
      'Check whether a proxy or an allow list stands before the server.',
    ),
    field: mayNeedTls ? 'ssl' : 'port',
  }
}

function expectsNoTls({ config, reached }: Failure): boolean {
  return config.ssl && reached === 'tcp' && ENGINES[config.engine].startsWithTls === true
}

function wrongService(failure: Failure): Diagnosis {
  const { config } = failure
  if (expectsNoTls(failure)) return noTls(failure)
  const { label } = ENGINES[config.engine]
  return {
    cause: 'wrong-service',
    title: `This is not ${/^[AEIOU]/.test(label) ? 'an' : 'a'} ${label} port`,
    detail: `Something answers at ${addressOf(config)}, but it does not speak ${label}.`,
    fixes: fixes(usualPort(failure), 'Check that the engine chosen above is the right one.'),
    field: 'port',
  }
}

function usualPort({ config, hasWorked }: Failure): string | undefined {
  if (hasWorked) return undefined
  const { label, port, tlsPort } = ENGINES[config.engine]
  const usual = (config.ssl && tlsPort) || port
  return usual === config.port
    ? 'Check the port.'
    : `Check the port: ${label} usually has ${usual}.`
}

function listensOnlyLocally({ config, ssh }: Failure): string | undefined {
  if (ssh || isThisMachine(config.host)) return undefined
  switch (config.engine) {
    case 'postgres':
      return 'Check listen_addresses: by default PostgreSQL hears only its own machine.'
    case 'mysql':
      return 'Check bind-address: the server may hear only its own machine.'
    case 'redis':
      return 'Check “bind” in its settings: by default Redis hears only its own machine.'
    case 'clickhouse':
    case 'opensearch':
    case 'sqlite':
    case 'duckdb':
      return 'Check that the server accepts connections from other machines.'
  }
}
