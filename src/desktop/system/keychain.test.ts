/*
 * Exercises the keychain without calling `open`, so no keyring is asked and the key comes from
 * `secrets.key` in a temporary folder. The tests share that folder, and a second instance with the
 * same setup stands for a restart, because it reads the key from the file again.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { SystemKeychain } from './keychain'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-keys-'))
afterAll(() => rmSync(folder, { recursive: true }))

const setup = { dataFolder: () => folder, platform: 'linux', acceptWeakStore: false } as const

test('without a keyring secrets are readable after a restart, and called weakly protected', () => {
  const keychain = new SystemKeychain(setup)
  expect(keychain).toMatchObject({ available: true, backend: 'basic_text' })
  const secret = keychain.encrypt('päss')
  expect(Buffer.from(secret).includes('päss')).toBe(false)
  expect(statSync(join(folder, 'secrets.key')).mode & 0o777).toBe(0o600)
  expect(new SystemKeychain(setup).decrypt(secret)).toBe('päss')

  // The last byte belongs to the encrypted text, behind owner byte, IV and tag, so one flipped bit
  // must fail the tag check.
  secret.set([(secret.at(-1) ?? 0) ^ 1], secret.length - 1)
  expect(() => keychain.decrypt(secret)).toThrow('authenticate')
})

test('a key that a full disk left empty is made anew, and one that is damaged is not', () => {
  const file = join(folder, 'secrets.key')
  writeFileSync(file, '')
  const secret = new SystemKeychain(setup).encrypt('again')
  expect(new SystemKeychain(setup).decrypt(secret)).toBe('again')
  expect(readdirSync(folder)).toEqual(['secrets.key'])
  // Four bytes are not an empty file, so no new key replaces them and the check for 32 bytes
  // throws.
  writeFileSync(file, 'half')
  expect(() => new SystemKeychain(setup).encrypt('again')).toThrow('damaged')
})

test('elsewhere there is no weak store', () => {
  expect(new SystemKeychain({ ...setup, platform: 'darwin' }).available).toBe(false)
})
