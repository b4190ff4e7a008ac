// What the user meets when the store or the keyring fails them, from the start of the application on.

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { launch, newDataFolder, startApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { startPasswordSshServer } from './support/password-ssh-server'
import { createPostgresDatabase, servers } from './support/servers'
import { shellScreen } from './support/shell-screen'
import { openTestStore } from './support/store'

declare const ketrel: KetrelApi

test('a damaged store is named in a message and left as it is', async () => {
  const folder = newDataFolder()
  const file = join(folder, 'ketrel.db')
  // 12,000 characters of plain text, enough to tell afterwards whether anything in the file was
  // rewritten.
  const content = 'no database '.repeat(1_000)
  writeFileSync(file, content)
  // `launch` is used because the workbench never opens here. With port 0 Chromium picks a free
  // port and writes it to a file, where `answerFirstQuestion` finds it.
  const app = await launch(folder, { KETREL_DEVTOOLS_PORT: '0' })
  await answerFirstQuestion(folder, `${file} is damaged`)
  expect(await app.ended).toBe(1)
  expect(readFileSync(file, 'utf8')).toBe(content)
})

test('what another version left among the settings keeps nobody from starting', async () => {
  const folder = newDataFolder()
  const { settings, close } = openTestStore({ folder })
  // Each value has a wrong type or an unknown word, and the font size of 9 is refused as well. The
  // casts below are needed because the types would not let such values in.
  const unknown = { theme: { a: 1 }, windowBounds: 'large', connectionTags: { a: 'production' } }
  for (const [key, value] of Object.entries({ ...unknown, editorFontSize: 9 })) {
    settings.setSetting(key as 'theme', value as never)
  }
  // The store is closed before the application opens the same folder.
  close()
  mkdirSync(join(folder, 'window'))
  writeFileSync(join(folder, 'window/look.json'), '{"bounds":{}}')
  const { page, output, quit } = await startApplication(folder)
  // `set` returns all the settings, so one call shows what became of the leftovers: the theme and
  // the font size fall back to `light` and 13, while the tag `production` is kept as `prod`.
  expect(await page.evaluate(() => ketrel.settings.set({ sidebarWidth: 300 }))).toMatchObject({
    theme: 'light',
    editorFontSize: 13,
    sidebarWidth: 300,
    connectionTags: { a: 'prod' },
  })
  expect(output()).toMatch(/cannot be read, and its default is used: editorFontSize/)
  await quit() // the keys of the next tests are for their own window
})

test('who stores no secrets without a keyring connects all the same, and leaves none behind', async () => {
  const database = await createPostgresDatabase('postgres18')
  const folder = newDataFolder()
  // The bus address names a socket that nobody creates in the new folder, so no keyring can be
  // reached and the application has to ask.
  const noKeyring = { KETREL_KEYCHAIN: 'ask', DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/none` }
  // Both have to run at once: the question comes before the workbench, so waiting for the start
  // alone would leave it unanswered.
  const [app] = await Promise.all([
    startApplication(folder, noKeyring),
    answerFirstQuestion(folder, 'No system keyring found'),
  ])
  const { page } = app
  const ssh = await startPasswordSshServer()
  await page.getByLabel('Connect through').click()
  await page.getByLabel('SSH server').fill(ssh.address)
  await page.getByLabel('Log in with').click()
  await page.getByRole('option', { name: 'Password' }).click()
  await connectInWindow(page, database)
  // The SSH password is asked for only after connecting, and the server's key has to be accepted
  // after that. It is the second secret searched for below.
  await page.locator('#ssh-password').fill(ssh.password)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Trust and connect' }).click()
  await page.getByText(`${database} on localhost was not saved`).waitFor()
  await page.getByText('Install and unlock a keyring').waitFor()
  await page.getByRole('textbox', { name: 'SQL editor' }).waitFor()

  const { password } = servers.postgres18
  // Auditing every connection gives the password in the next statements one more way to reach the
  // disk.
  await page.evaluate(() => ketrel.settings.set({ auditAllConnections: true }))
  const run = (sql: string) => page.evaluate((sql) => ketrel.query.run(sql).catch(String), sql)
  expect(await run('SELECT current_database()')).toMatchObject({ rows: [[database]] })
  // The role does not exist, so nothing changes on the server, but the password has passed through
  // the application both as part of a statement and along with an error.
  expect(await run(`ALTER ROLE nobody PASSWORD '${password}'`)).toContain('does not exist')
  // Quitting first makes sure that whatever is written on closing is searched too.
  await app.quit()

  const written = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  // Guards the search below: an empty list of files would pass it without proving anything.
  expect(written).toContain(join(folder, 'logs', 'main.log'))
  for (const secret of [password, ssh.password]) {
    // The file is read as bytes, so the secret is also found inside binary files such as the
    // store.
    expect(written.filter((file) => readFileSync(file).includes(secret))).toEqual([])
    expect(app.output()).not.toContain(secret)
  }
})

test('a full disk costs no stored text, and closing names what could not be stored', async () => {
  const database = await createPostgresDatabase('postgres18')
  let app = await startApplication()
  const editor = () => app.page.locator('.monaco-editor .view-lines')
  const folder = app.dataFolder
  await connectInWindow(app.page, database)
  await editor().click()
  await app.page.keyboard.type('select 42')
  await app.page.keyboard.press('Control+Shift+N')
  await app.page.getByRole('button', { name: 'SQL', exact: true }).last().click()
  await app.page.keyboard.type('select 43')
  // Waits until both texts are on disk. The order of the files is not fixed, hence both orders in
  // the pattern, and a missing folder only leads to another try.
  await vi.waitFor(() => expect(readTabs()).toMatch(/select 42.*select 43|select 43.*select 42/s))
  await app.quit()
  rmSync(join(folder, 'window/Default/Local Storage'), { recursive: true }) // as on a full disk

  app = await startApplication(folder)
  // With the local storage gone, the text can only come from the `tabs` folder. The pattern has
  // `\s` because Monaco draws spaces as non-breaking ones.
  await expect.poll(() => editor().innerText()).toMatch(/select\s42/)
  rmSync(join(folder, 'tabs'), { recursive: true })
  // A plain file now stands where the folder was, so every write to a path below it fails.
  writeFileSync(join(folder, 'tabs'), '') // from now on nothing can be written there
  await app.page.keyboard.press('Control+Shift+N')
  const cell = app.page.getByLabel('Cell 1 (SQL)')
  await expect.poll(() => cell.inputValue()).toBe('select 43')
  await cell.fill('select 44')
  await app.page.getByText('This notebook is not being saved.').waitFor()
  await app.page.keyboard.press('Escape')
  await editor().click()
  await app.page.keyboard.press('Control+End')
  const screen = await shellScreen(app.page)
  await app.page.keyboard.type(' + 1')
  // Closing must now name both unsaved texts: the tab that gained ` + 1` and the notebook changed
  // to `select 44`.
  await app.pressKeys('alt+F4')
  await screen.shows('1 SQL tab with unsaved text that cannot be restored')
  await screen.shows('1 notebook with unsaved text that cannot be restored')

  function readTabs(): string {
    const names = readdirSync(join(folder, 'tabs'))
    return names.map((name) => readFileSync(join(folder, 'tabs', name), 'utf8')).join()
  }
})

/** Answers a question that comes before the workbench. Enter chooses the safe answer. */
async function answerFirstQuestion(dataFolder: string, words: string): Promise<void> {
  const portFile = join(dataFolder, 'window', 'DevToolsActivePort')
  // The port stands on the first line of the file, and `parseInt` stops at its end. While the file
  // is missing or the port does not answer yet, the attempt throws and is repeated for up to a
  // minute.
  const browser = await vi.waitFor(
    () => chromium.connectOverCDP(`http://127.0.0.1:${parseInt(readFileSync(portFile, 'utf8'))}`),
    { timeout: 60_000 },
  )
  try {
    const context = browser.contexts()[0]!
    // The window may already be there or still be on its way, so both cases are covered.
    const page = context.pages()[0] ?? (await context.waitForEvent('page'))
    const screen = await shellScreen(page)
    await screen.shows(words)
    await page.keyboard.down('Enter').catch(() => {}) // the window may be gone with the answer
  } finally {
    await browser.close() // only the connection
  }
}
