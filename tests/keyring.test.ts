// With a keyring, saved passwords are protected by it, and come back after a restart.

import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { atEnd } from './support/at-end'
import { shellScreen } from './support/shell-screen'
import { createPostgresDatabase } from './support/servers'
import { postgresConfig } from './support/worker'

/** A session bus with a keyring service of its own, which has an unlocked keyring or none at all. */
async function startKeyring({ isEmpty = false } = {}): Promise<NodeJS.ProcessEnv> {
  const home = mkdtempSync(join(tmpdir(), 'ketrel-keyring-'))
  atEnd(() => rmSync(home, { recursive: true, force: true, maxRetries: 20 }))
  const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home }
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], { env })
  atEnd(() => bus.kill())
  const [address] = (await once(bus.stdout, 'data')) as [Buffer]
  const session = { DBUS_SESSION_BUS_ADDRESS: address.toString().trim() }
  const options = ['--foreground', '--components=secrets', ...(isEmpty ? [] : ['--unlock'])]
  const keyring = spawn('gnome-keyring-daemon', options, { env: { ...env, ...session } })
  atEnd(() => keyring.kill())
  keyring.stdin.end('keyring password')
  const ask = ['--session', '--print-reply', '--dest=org.freedesktop.DBus', '/']
  const isThere = ['org.freedesktop.DBus.NameHasOwner', 'string:org.freedesktop.secrets']
  await expect
    .poll(() => execFileSync('dbus-send', [...ask, ...isThere], { env: { ...env, ...session } }))
    .toSatisfy((answer: Buffer) => answer.includes('boolean true'))
  return session
}

test('who is logged in without a password hears what the keyring lacks, and may close that question', async () => {
  const session = { ...(await startKeyring({ isEmpty: true })), KETREL_KEYCHAIN: 'ask' }
  const app = await startApplication(undefined, session, 'question')
  const screen = await shellScreen(app.page)
  await screen.shows('alertdialog The system keyring has no password yet')
  await app.pressKeys('alt+F4')
  expect(await app.ended).toBe(0)
})

test('a saved password survives a restart', async () => {
  const session = await startKeyring()
  const config = postgresConfig('postgres18', await createPostgresDatabase('postgres18'))
  const first = await startApplication(undefined, session)
  await first.page.evaluate((config) => ketrel.vault.save(config), config)
  await first.quit()
  expect(existsSync(join(first.dataFolder, 'secrets.key'))).toBe(false) // where it lies without a keyring

  const again = await startApplication(first.dataFolder, session)
  const user = await again.page.evaluate(async (config) => {
    await ketrel.conn.connect({ ...config, password: '' })
    return (await ketrel.query.run('SELECT current_user::text')).rows[0]
  }, config)
  expect(user).toEqual([config.user])
  await again.quit()
})
