// Why did Redis, or a server compatible with it, refuse the connection? The first word of its error reply decides.

import { hasCode } from '../../../shared/errors/error-code'
import {
  addressNotAllowed,
  serverFull,
  serverNotReady,
  unknownDatabase,
  userNotAllowed,
  wrongPassword,
} from './account-diagnoses'
import type { Diagnosis, Failure } from './failure'

/**
 * The reply's first word is tried first, then patterns over the whole text for replies that begin
 * with a general word. A failure that fits neither gives undefined, so the caller must have an
 * answer of its own.
 */
export function diagnoseRedis(failure: Failure): Diagnosis | undefined {
  const { message, info } = failure
  // Only leading capitals count: “WRONGPASS invalid username” gives WRONGPASS, while “ERR invalid
  // password” gives ERR, which has no case and goes on to the patterns below.
  const word = /^[A-Z]+/.exec(message)?.[0] ?? ''
  // The code on info outranks the message, so a cluster found incomplete lands in the CLUSTERDOWN
  // case whatever its text says.
  switch (hasCode(info, 'CLUSTER_NOT_WHOLE') ? 'CLUSTERDOWN' : word) {
    case 'WRONGPASS':
    case 'NOAUTH':
      return wrongPassword(failure, 'Servers without named users need the user left empty.')
    case 'NOPERM': {
      const detail = 'The login worked, but this user may not run the commands that Ketrel needs.'
      return userNotAllowed(
        failure,
        detail,
        'Ask for at least INFO, SCAN and the reading commands.',
      )
    }
    case 'LOADING':
      return serverNotReady(failure, 'The server is starting up', 'It is still loading its data.')
    case 'MASTERDOWN':
    case 'CLUSTERDOWN': {
      const detail = 'The server answers, but has lost sight of the others that it works with.'
      return serverNotReady(failure, 'The server is not whole', detail)
    }
    case 'DENIED':
      // Redis replies DENIED in protected mode, when a client from another machine reaches a
      // server without a password.
      return addressNotAllowed(
        failure,
        'another machine, because it has no password',
        'Set a password on the server (requirepass).',
        'Or reach it through an SSH tunnel.',
      )
  }
  if (/invalid password/i.test(message)) return wrongPassword(failure)
  if (/max number of clients/i.test(message)) {
    return serverFull(failure, 'It allows no further clients at the moment.', 'maxclients')
  }
  // Covers “ERR DB index is out of range” as well as a cluster's “ERR SELECT is not allowed in
  // cluster mode”.
  if (/db index|single database|SELECT is not allowed/i.test(message)) {
    return unknownDatabase(
      failure,
      'Databases are numbered from 0; most servers have 16, a cluster has one.',
    )
  }
  if (/all sentinels are unreachable/i.test(message)) {
    return {
      cause: 'sentinels-unreachable',
      title: 'No sentinel knows the master',
      detail: 'Either none of the sentinels answered, or none has a master of this name.',
      fixes: [
        'Check the sentinels’ hosts and ports; they usually have 26379.',
        'Check the name of the master at the end of the host field.',
      ],
      field: 'host',
    }
  }
}
