// What every server can say about a login and a database, in the same words for all engines.

import { ENGINES } from '../../../shared/engines/engine-facts'
import { addressOf, type Diagnosis, type Failure, fixes } from './failure'

/**
 * Builds the diagnoses for logins and databases as plain objects: cause, title, detail, fixes and,
 * where one input can help, the field to point at. The caller has already decided what went wrong
 * and passes in what depends on the engine, such as a grant or a setting. Only the password case
 * is split here: with no password in the configuration the same refusal becomes password-missing,
 * otherwise password-rejected.
 */
export function wrongPassword({ config }: Failure, ...more: (string | false)[]): Diagnosis {
  const { user, password } = config
  const whom = user ? ` for “${user}”` : ''
  if (!password) {
    return {
      cause: 'password-missing',
      title: 'A password is needed',
      detail: `The server answered, but it asks for a password${whom}.`,
      fixes: fixes('Enter the password.', ...more),
      field: 'password',
    }
  }
  return {
    cause: 'password-rejected',
    title: 'The password was rejected',
    detail: `The server answered, but it refused the password${whom}.`,
    fixes: fixes(
      'Type the password again; it may have changed.',
      Boolean(user) && 'Check the user name: most servers answer the same when it is wrong.',
      ...more,
    ),
    field: 'password',
  }
}

/**
 * The caller's help stands before the general advice here, while unknownDatabase puts it after.
 */
export function unknownUser({ config }: Failure, ...help: string[]): Diagnosis {
  return {
    cause: 'user-unknown',
    title: 'The user does not exist',
    detail: `The server knows no user “${config.user}”.`,
    fixes: [
      ...help,
      'Check the spelling; upper and lower case may count.',
      'Ask for the user to be created.',
    ],
    field: 'user',
  }
}

/**
 * Adds no advice of its own: without help from the caller the list of fixes is empty.
 */
export function userNotAllowed({ config }: Failure, detail: string, ...help: string[]): Diagnosis {
  return {
    cause: 'user-not-allowed',
    title: `“${config.user}” may not log in`,
    detail,
    fixes: help,
    field: 'user',
  }
}

/**
 * An empty database name gets its own detail, since quoting it would show a pair of empty
 * quotation marks. The login counts as successful in both cases, so the field is the database and
 * not the user.
 */
export function unknownDatabase({ config }: Failure, ...help: string[]): Diagnosis {
  return {
    cause: 'database-unknown',
    title: 'The database does not exist',
    detail: config.database
      ? `The login worked, but this server has no database “${config.database}”.`
      : 'The login worked, but no database is named and the server has none by default.',
    fixes: ['Check the spelling; upper and lower case may count.', ...help],
    field: 'database',
  }
}

/**
 * The grant ends the second fix word for word, so it should read well after a colon.
 */
export function databaseNotAllowed({ config }: Failure, grant: string): Diagnosis {
  return {
    cause: 'database-not-allowed',
    title: 'No access to this database',
    detail: `The login worked, but “${config.user}” may not use “${config.database}”.`,
    fixes: ['Choose a database that this user may use.', `Ask an administrator for it: ${grant}`],
    field: 'database',
  }
}

/**
 * Names no field, because no input of the connection would make room on the server. The setting is
 * also put in word for word, after the label of the engine.
 */
export function serverFull({ config }: Failure, detail: string, setting: string): Diagnosis {
  return {
    cause: 'server-full',
    title: 'The server is full',
    detail,
    fixes: [
      'Close connections that nobody needs, here and in other programs.',
      'Try again in a moment.',
      `If it happens often, ${ENGINES[config.engine].label} can allow more: ${setting}.`,
    ],
  }
}

/**
 * Does not read the failure; what differs between cases comes in as title and detail.
 */
export function serverNotReady(_: Failure, title: string, detail: string): Diagnosis {
  return {
    cause: 'server-not-ready',
    title,
    detail,
    fixes: [
      'Wait a moment and connect again.',
      'If it stays like this, the server’s log tells what it is busy with.',
    ],
  }
}

/**
 * The wording of `from` is the caller's, and it must fit after “refuses this login from”.
 */
export function addressNotAllowed({ config }: Failure, from: string, ...help: string[]): Diagnosis {
  return {
    cause: 'address-not-allowed',
    title: 'The server does not let you in from here',
    detail: `${addressOf(config)} answered, but refuses this login from ${from}.`,
    fixes: help,
    field: 'host',
  }
}

export function tlsNeeded({ config }: Failure): Diagnosis {
  return {
    cause: 'tls-needed',
    title: 'The server insists on TLS',
    detail: `${addressOf(config)} accepts only encrypted connections, and TLS is off.`,
    fixes: ['Turn TLS on.'],
    field: 'ssl',
  }
}
