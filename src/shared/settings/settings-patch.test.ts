/*
 * Runs `planSettingsPatch` on a fixed set of stored settings and looks at the rows and secrets it
 * plans, without any store. In the secrets, a string is saved, null deletes, and a name that is
 * absent stays untouched. The last test covers the other direction, the redacted copy that the
 * page receives.
 */
import { expect, test } from 'vitest'
import { readSettings } from './read-settings'
import { planSettingsPatch } from './settings-patch'
import { redactSettingsWithPresence } from './settings-secrets'
import { SettingsShape } from './settings-shape'

const bastion = { host: 'Bastion', port: 22, user: 'me', privateKeyPath: '', useAgent: false }
const stored = {
  connectionSsh: { a: bastion, b: bastion },
  connectionTags: { a: 'prod' },
  sshKnownHosts: { 'Bastion:22': { host: 'Bastion', port: 22, key: 'AAAA', addedAt: 0 } },
  aiCodexPath: '/usr/bin/codex',
}

const plan = (patch: unknown) => planSettingsPatch(readSettings(stored), patch)
const secretsAfter = (patch: unknown) => Object.fromEntries(plan(patch).secrets)
const forgotten = (id: string) => ({
  [`ssh:${id}:password`]: null,
  [`ssh:${id}:privateKey`]: null,
  [`ssh:${id}:passphrase`]: null,
})

// Hosts are compared trimmed and in lower case, so ' bastion ' is still 'Bastion', while the user
// is compared exactly and 'Me' is not 'me'. Each patch carries the whole map, so leaving out `b`
// removes that connection's tunnel and its secrets.
test.each<[string, object, object]>([
  [
    'blank secrets, same server and login',
    { a: { ...bastion, host: ' bastion ' }, b: bastion },
    {},
  ],
  ['another port', { a: { ...bastion, port: 2222 }, b: bastion }, forgotten('a')],
  ['another user', { a: bastion, b: { ...bastion, user: 'Me' } }, forgotten('b')],
  ['an entry that is gone', { a: bastion }, forgotten('b')],
  [
    'another host with a password of its own',
    { a: { ...bastion, host: 'other', password: 'new' }, b: bastion },
    { ...forgotten('a'), 'ssh:a:password': 'new' },
  ],
])('SSH secrets: %s', (_, connectionSsh, secrets) => {
  expect(secretsAfter({ connectionSsh })).toEqual(secrets)
})

test('an SSH secret is forgotten on request, unless a new one comes with it', () => {
  // `gone` has no stored tunnel, yet its secret is still deleted: clearing doesn't depend on an
  // entry.
  const clearSshSecrets = { a: ['password', 'passphrase'], gone: ['password'] }
  expect(secretsAfter({ clearSshSecrets })).toEqual({
    'ssh:a:password': null,
    'ssh:a:passphrase': null,
    'ssh:gone:password': null,
  })
  const connectionSsh = { a: { ...bastion, password: 'new' }, b: bastion }
  // Clearing entries come last in the map and would overwrite 'new' with null, so a field that
  // arrives with a new secret is skipped.
  expect(secretsAfter({ clearSshSecrets, connectionSsh })).toMatchObject({
    'ssh:a:password': 'new',
  })
  // An unknown field name makes the whole clear request read as empty instead of refusing the
  // patch.
  expect(secretsAfter({ clearSshSecrets: { a: ['everything'] } })).toEqual({})
})

test('no secret reaches the rows, and an empty API key keeps the stored one', () => {
  const { rows, secrets } = plan({
    openrouterApiKey: 'sk-new',
    claudeApiKey: '',
    connectionSsh: { a: { ...bastion, passphrase: 'pass', hasPassword: true } },
  })
  expect(rows).toEqual({ connectionSsh: { a: bastion } })
  // The quotes around `pass` limit the match to that exact value, not longer words that contain
  // it.
  expect(JSON.stringify(rows)).not.toMatch(/sk-new|"pass"|hasPassword/)
  expect(secrets.get('setting:openrouterApiKey')).toBe('sk-new')
  // The name must be absent, since null would delete the stored key.
  expect(secrets.has('setting:claudeApiKey')).toBe(false)
})

test('only what the page may change, and sends with a value, is written', () => {
  // An undefined `connectionSsh` must be dropped before parsing: its default is an empty map,
  // which would count as removing both tunnels along with their secrets.
  const { rows } = plan({
    sshKnownHosts: {},
    aiCodexPath: '/tmp/evil',
    hasOpenrouterApiKey: true,
    connectionTags: undefined,
    connectionSsh: undefined,
    unknownKey: 1,
    sidebarWidth: 300,
  })
  expect(rows).toEqual({ sidebarWidth: 300 })
})

test.each([
  ['theme', { theme: 'pink', openrouterApiKey: 'sk-new' }],
  ['connectionSafeMode.b', { connectionSafeMode: { a: 'read-only', b: 'never' } }],
  ['connectionSsh.a.user', { connectionSsh: { a: { host: 'x', user: '' } } }],
])('a wrong %s refuses the whole patch', (path, patch) => {
  // Exactly one issue is expected, at the path of the wrong value; the valid API key beside the
  // wrong theme isn't planned either.
  expect(() => plan(patch)).toThrow(
    expect.objectContaining({ issues: [expect.objectContaining({ path: path.split('.') })] }),
  )
})

test('the page sees flags in place of secrets', () => {
  const settings = SettingsShape.parse({
    ...stored,
    claudeApiKey: 'left by an old version',
    connectionSsh: { a: { ...bastion, password: 'left too' } },
  })
  // Flags follow this callback, not the text in the settings, so `hasPassword` is false although a
  // password was left in the entry.
  const seen = redactSettingsWithPresence(settings, (name) => name === 'ssh:a:privateKey')
  expect(JSON.stringify(seen)).not.toContain('left')
  expect(seen).toMatchObject({ hasOpenrouterApiKey: false, hasClaudeApiKey: false })
  expect(seen.connectionSsh.a).toMatchObject({ hasPrivateKey: true, hasPassword: false })
})
