// Answers "Test connection" of the form. The open session notices nothing of it, and nothing is saved.

import { randomUUID } from 'node:crypto'
import type { ConnectTestResult } from '../../shared/connections/connect-test'
import { assertTlsAllowedForTag, resolveTls } from '../../shared/connections/tls-policy'
import { errorText } from '../../shared/errors/error-text'
import { isSameTunnel } from '../../shared/settings/settings-secrets'
import type { AppContext } from '../app-context'
import { withTlsFiles } from '../session/prepare-connection'
import { diagnose } from './diagnosis/diagnose'
import { parseConnectionConfig } from './parse-connection-config'
import { runStagedTest } from './staged-test'
import { testSshConfig } from './test-ssh-config'

type Services = Pick<AppContext, 'vault' | 'settings' | 'connections'> & {
  readonly session: Pick<AppContext['session'], 'callWorker'>
}

/**
 * `tunnel` as the page sends it: absent for the saved one, null for none. `connects`: the same connection is opened right
 * after it. Never rejects.
 */
export async function testConnection(
  { vault, settings, connections, session }: Services,
  sent: unknown,
  tunnel: unknown,
  connects?: unknown,
): Promise<ConnectTestResult> {
  const { tunnels } = connections
  // A new id for each test keeps two tests of the same connection from sharing or closing each
  // other's tunnel.
  const tunnelId = `test:${randomUUID()}`
  let isHandedOn = false
  try {
    const parsed = await parseConnectionConfig(sent, vault, connections)
    const ssh = testSshConfig(parsed.id, tunnel, { vault, settings })
    // The stored password is considered only if the tunnel is the saved one. With a changed tunnel
    // the config stays as parsed.
    const isSavedRoute = isSameTunnel(settings.read().connectionSsh[parsed.id], ssh)
    const config = await withTlsFiles(isSavedRoute ? vault.withStoredPassword(parsed) : parsed)
    const refusal = ssh && connections.sshUnsupportedReason(config)
    // The outer catch turns this into a result with only a message, before a tunnel is opened.
    if (refusal) throw new Error(refusal)

    const result = await runStagedTest({
      config,
      ssh,
      tunnels,
      tunnelId,
      isQuick: connects === true,
      // Behind a tunnel the config given here names the tunnel's local end, not the server's own
      // address.
      connect: (dialled) => {
        const request = { kind: 'testConnect', config: dialled, isKept: connects === true } as const
        return session.callWorker(request, 'connected')
      },
    })
    // The tunnel outlives the test only if there is one, a connect follows and the login worked.
    // An error thrown earlier leaves the flag false, so the tunnel is closed.
    isHandedOn = ssh !== null && connects === true && result.ok
    // A warning from the test itself, such as a red cluster, is kept, and the tag is then not
    // checked.
    if (!result.ok || result.warning) return result
    try {
      // The inner try matters: a refusal must become a warning on a successful result, while the
      // outer catch would report the whole test as failed.
      assertTlsAllowedForTag(resolveTls(config), settings.read().connectionTags[config.id])
      return result
    } catch (error) {
      const failure = { error, config, ssh: undefined, forwardError: undefined }
      return { ...result, warning: diagnose(failure) } // a connect will be refused
    }
  } catch (error) {
    return { ok: false, message: errorText(error) }
  } finally {
    if (isHandedOn) tunnels.handOnTunnel(tunnelId)
    else tunnels.closeTunnel(tunnelId)
  }
}
