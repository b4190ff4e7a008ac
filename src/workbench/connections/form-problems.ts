// What is wrong with a connection form before any server is asked, and the one click that mends it.

import { isUnverifiedTlsMode } from '../../shared/connections/tls-policy'
import { isHost } from '../../shared/connections/is-host'
import { ENGINES, opensFile } from '../../shared/engines/engine-facts'
import { splitSentinelLogin } from '../../shared/redis/split-sentinel-login'
import type { ConnectionForm } from './connection-form'
import { fieldElementId, type DiagnosisField } from './field-element-id'
import { whyUnread, withAddressRead } from './fill-from-url'
import { hasTunnel } from './has-tunnel'
import { namesSentinels } from './names-sentinels'
import { parseSshAddress } from './ssh-address'
import type { StoredSecret } from './stored-secrets'

export interface FormProblem {
  readonly message: string
  readonly fix?: FormFix
}

export interface FormFix {
  readonly label: string
  apply(form: ConnectionForm): ConnectionForm
}

/** The problems by the id of the field's element, in the order of the form. */
export type FormProblems = ReadonlyMap<string, FormProblem>

export function formProblems(
  typed: ConnectionForm,
  stored: ReadonlySet<StoredSecret>, // need not be typed again
): FormProblems {
  const form = withAddressRead(typed)
  const { engine, tls, tag, ssh, search } = form
  const problems = new Map<string, FormProblem>()
  const add = (id: string, message: string, fix?: FormFix) =>
    problems.set(id, { message, ...(fix && { fix }) })
  const addTo = (field: DiagnosisField, message: string, fix?: FormFix) =>
    add(fieldElementId(field, engine)!, message, fix)

  if (opensFile(engine)) {
    if (engine === 'sqlite' && !form.file) addTo('database', 'Open a SQLite file, or create one.')
    return problems
  }

  const host = form.host.trim()
  const unread = whyUnread(form)
  const [, name = '', digits = ''] = /^([^:/\s]+):(\d+)$/.exec(host) ?? []
  if (!host) {
    const toLocal = (to: ConnectionForm) => ({ ...to, host: 'localhost' })
    addTo('host', 'Enter the address of the server.', { label: 'Use localhost', apply: toLocal })
  } else if (digits) {
    const split = (to: ConnectionForm) => ({ ...to, host: name, port: digits })
    addTo('host', 'The port has a field of its own.', {
      label: `Move ${digits} there`,
      apply: split,
    })
  } else if (namesSentinels(form) && splitSentinelLogin(host).login) {
    addTo('host', 'The login for the sentinels has fields of its own.', {
      label: 'Move it there',
      apply: withLoginMoved,
    })
  } else if (unread !== undefined) {
    addTo('host', unread)
  } else if (!isHost(host)) {
    addTo('host', 'Enter a name without blanks, "@" and "=", or a whole URL.')
  }
  if (!/^\d+$/.test(form.port.trim()) || Number(form.port) < 1 || Number(form.port) > 65_535) {
    const usual = String(ENGINES[engine].port)
    const toUsual = (to: ConnectionForm) => ({ ...to, port: usual })
    addTo('port', 'A port is a number from 1 to 65535.', { label: `Use ${usual}`, apply: toUsual })
  }
  if (engine === 'redis' && !/^\d*$/.test(form.database.trim())) {
    const toFirst = (to: ConnectionForm) => ({ ...to, database: '0' })
    addTo('database', 'Redis numbers its databases.', { label: 'Use 0', apply: toFirst })
  }

  if (engine === 'opensearch' && search.auth === 'apiKey') {
    if (!search.apiKey && !stored.has('apiKey')) add('conn-api-key', 'Enter the API key.')
  }
  if (engine === 'opensearch' && search.auth === 'sigv4') {
    if (!search.awsRegion.trim()) add('conn-aws-region', 'Enter the region, such as eu-central-1.')
    if (!search.awsAccessKeyId.trim()) add('conn-aws-key-id', 'Enter the access key ID.')
    if (!search.awsSecretAccessKey && !stored.has('awsSecretAccessKey')) {
      add('conn-aws-secret', 'Enter the secret access key.')
    }
  }

  if (tag === 'prod' && isUnverifiedTlsMode(tls.mode)) {
    // The certificates that MySQL makes for itself name no host.
    const mode = engine === 'mysql' ? 'verify-ca' : 'verify-full'
    const verify = (to: ConnectionForm): ConnectionForm => ({ ...to, tls: { ...to.tls, mode } })
    addTo('ssl', 'Production needs a checked certificate.', { label: 'Check it', apply: verify })
  }
  if (hasTunnel(form)) {
    if (!parseSshAddress(ssh.address))
      addTo('ssh', 'Write it as user@host, with :port if it is not 22.')
    if (ssh.login === 'keyFile' && !ssh.keyFile.trim()) add('ssh-key-file', 'Choose the key file.')
    if (ssh.login === 'keyText' && !ssh.keyText.trim() && !stored.has('sshKey')) {
      add('ssh-key-text', 'Paste the private key.')
    }
    if (ssh.login === 'password' && !ssh.password && !stored.has('sshPassword')) {
      add('ssh-password', 'Enter the password for the SSH server.')
    }
  }
  return problems
}

/** Moves the login out of the host, which is shown and stored without encryption. */
function withLoginMoved(form: ConnectionForm): ConnectionForm {
  const { host, login } = splitSentinelLogin(form.host)
  const { sentinelUser: user, sentinelPassword: password } = login ?? {}
  return { ...form, host, sentinel: { user: user ?? '', password: password ?? '' } }
}
