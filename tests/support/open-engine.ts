// Opens an empty database of each engine in a new window, as a user does, and leaves the keys to the editor.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { newDataFolder, startApplication, type RunningApplication } from './application'
import { createClickhouseDatabase } from './clickhouse'
import { connectInWindow } from './connect-in-window'
import { createMariaDbDatabase } from './mariadb'
import { createPostgresDatabase, servers } from './servers'
import { shellScreen } from './shell-screen'

/**
 * Follows the keys of `openers`, so an engine added there can be opened without a change here.
 */
export type EngineInWindow = keyof typeof openers

export async function openEngine(engine: EngineInWindow): Promise<RunningApplication> {
  const app = await startApplication()
  await openers[engine](app.page)
  // The click waits until the editor has lines to click on, so it also waits for the window to get
  // past connecting. It then leaves the focus in the editor.
  await app.page.locator('.monaco-editor .view-lines').click()
  return app
}

const openers = {
  PostgreSQL: async (page: Page) =>
    connectInWindow(page, await createPostgresDatabase('postgres18')),

  async MariaDB(page: Page) {
    const { host, port, user, password } = servers.mariadb
    // MariaDB is reached through the choice for MySQL, as `mysqlConfig` does with its engine.
    await page.getByRole('radio', { name: 'MySQL' }).click()
    await page.getByLabel('Host').fill(host)
    await page.getByLabel('Port').fill(String(port))
    await page.getByLabel('Database').fill(await createMariaDbDatabase())
    await page.getByLabel('User').fill(user)
    await page.getByLabel('Password').fill(password)
    // Without `exact` the name would also fit any button whose label merely contains "Connect".
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
  },

  async ClickHouse(page: Page) {
    const { host, port, user, password } = servers.clickhouse
    await page.getByRole('radio', { name: 'ClickHouse' }).click()
    await page.getByLabel('Host').fill(host)
    await page.getByLabel('Port').fill(String(port))
    await page.getByLabel('Database').fill(await createClickhouseDatabase())
    await page.getByLabel('User').fill(user)
    await page.getByLabel('Password').fill(password)
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
  },

  async SQLite(page: Page) {
    const file = join(newDataFolder(), 'shop.db')
    // SQLite takes a file of no bytes as an empty database.
    writeFileSync(file, '')
    await page.getByRole('radio', { name: 'SQLite' }).click()
    await page.locator('#conn-file').press('Enter')
    await chooseFile(page, file)
    // Waits for the chosen path to arrive in the field; otherwise Connect could be pressed before
    // there is a file.
    await page.locator('#conn-file[value$="shop.db"]').waitFor()
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
  },

  // Goes by a data file in place of the connection form, so there is no Connect to press, and the
  // window starts with two rows of data.
  async DuckDB(page: Page) {
    const file = join(newDataFolder(), 'people.csv')
    writeFileSync(file, 'id,town\n1,Ulm\n2,Graz\n')
    await page.getByRole('button', { name: 'Open data file…' }).click()
    await chooseFile(page, file)
  },
}

async function chooseFile(page: Page, path: string): Promise<void> {
  const screen = await shellScreen(page)
  // The list must be up before any key is pressed, or the keys would go to the page behind it.
  // Control+a then selects what the input holds, so that the typed path replaces it.
  await screen.shows('listbox Files')
  await screen.press('Control+a')
  await page.keyboard.type(path)
  await screen.press('Enter')
}
