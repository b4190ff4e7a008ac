// A real store in a folder of its own, with a keychain that only reverses what it is given.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import type { DesktopShell, Keychain } from '../../src/desktop/desktop-shell'
import { openStore } from '../../src/main/store/open-store'

export const testKeychain: Keychain = {
  available: true,
  backend: 'gnome_libsecret',
  encrypt: (text) => Buffer.from(text).reverse(),
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
  isWeak: () => false,
  isKeyringEmpty: false,
}

export interface TestStoreSetup {
  readonly folder?: string // opened anew when it holds a store
  readonly keychain?: Keychain
  /** The button that the user chooses when a question comes up. */
  readonly answer?: () => number
}

export function openTestStore({
  folder = newFolder(),
  keychain = testKeychain,
  answer,
}: TestStoreSetup = {}) {
  const facts = { dataFolder: folder, platform: 'linux' }
  const dialogs = { ask: async () => answer?.() }
  const store = openStore({ facts, keychain, dialogs } as unknown as DesktopShell)
  return { ...store, file: join(folder, 'ketrel.db') }
}

const folders: string[] = []
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true })
})

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-store-'))
  folders.push(folder)
  return folder
}
