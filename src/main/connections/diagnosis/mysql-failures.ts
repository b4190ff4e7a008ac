// Why did MySQL or MariaDB refuse the connection? The server's error number decides.

import {
  addressNotAllowed,
  databaseNotAllowed,
  serverFull,
  serverNotReady,
  tlsNeeded,
  unknownDatabase,
  userNotAllowed,
  wrongPassword,
} from './account-diagnoses'
import { addressOf, type Diagnosis, type Failure } from './failure'
import { LOGIN_NEEDS_TLS } from './failure-code'

export function diagnoseMysql(failure: Failure): Diagnosis | undefined {
  const { info, config } = failure
  if (failure.code === LOGIN_NEEDS_TLS) return loginNeedsTls(failure)
  if (info.code === 'AUTH_SWITCH_PLUGIN_ERROR') return otherMethod(failure)
  switch (info.errno ?? 0) {
    case 1698: {
      const detail =
        'This account knows its user by the server’s own machine, and not by a password.'
      return userNotAllowed(failure, detail, 'Ask for an account with a password.')
    }
    case 1045:
      return wrongPassword(
        failure,
        'MySQL ties users to addresses: this one may not be allowed in from yours.',
        !config.ssl && 'Turn TLS on, if this user must use it.',
      )
    case 1044:
    case 1142:
      return databaseNotAllowed(failure, 'GRANT … ON … TO …')
    case 1049:
      return unknownDatabase(failure, 'Leave the database empty to see which ones there are.')
    case 1040:
      return serverFull(
        failure,
        'It allows no further connections at the moment.',
        'max_connections',
      )
    case 1203:
    case 1226: {
      const detail = `“${config.user}” has used up the connections that this user may have. A statement that still runs there keeps one.`
      return serverFull(failure, detail, 'max_user_connections')
    }
    case 1129: {
      const unblock = 'Ask an administrator to run FLUSH HOSTS.'
      return addressNotAllowed(failure, 'this address after too many broken connections', unblock)
    }
    case 1130: {
      const from = /Host '([^']+)'/.exec(failure.message)?.[1] ?? 'this address'
      return addressNotAllowed(failure, from, `Ask for a user that may come from ${from}.`)
    }
    case 3159:
      return tlsNeeded(failure)
    case 1820:
    case 1862: {
      const detail = 'The password has expired, and the server wants a new one first.'
      return userNotAllowed(
        failure,
        detail,
        'Change it with ALTER USER in the server’s own client.',
      )
    }
    case 3955:
    case 4150: {
      const detail = 'The account is blocked after too many wrong passwords.'
      return userNotAllowed(failure, detail, 'Wait, or ask an administrator to unblock it.')
    }
    case 3118:
    case 4151: {
      const detail = 'The account is locked.'
      return userNotAllowed(failure, detail, 'Ask for ALTER USER … ACCOUNT UNLOCK.')
    }
    case 1251:
    case 1524:
    case 2059:
      return otherMethod(failure)
    case 1053:
      return serverNotReady(failure, 'The server is shutting down', 'It takes no new connections.')
  }
}

/** The server has the account's password in its memory only after a first login over TLS. */
function loginNeedsTls({ config }: Failure): Diagnosis {
  const { user } = config
  return {
    cause: 'login-needs-tls',
    title: 'This login needs TLS',
    detail: `${addressOf(config)} takes the password of “${user}” only over an encrypted connection. It does so for new accounts, and for all after a restart.`,
    fixes: config.ssl
      ? ['Ask for TLS to be enabled on the server.', 'Until then, connect through an SSH tunnel.']
      : ['Set TLS to “If available”, or to “Verify CA” for production.'],
    field: 'ssl',
  }
}

function otherMethod(failure: Failure): Diagnosis {
  const detail = 'This account logs in by a method that Ketrel cannot use.'
  return userNotAllowed(failure, detail, 'Ask for an account with an ordinary password.')
}
