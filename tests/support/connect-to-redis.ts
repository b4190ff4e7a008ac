// Connects the window to a Redis server as a user does, through the form it starts with.
import type { Page } from 'playwright-core'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'

export async function connectToRedis(
  page: Page,
  { host, port, password, database, readOnly }: ConnectionConfig,
): Promise<void> {
  await page.getByRole('radio', { name: 'Redis' }).click()
  await page.getByLabel('Host').fill(host)
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Database').fill(database)
  await page.locator('#conn-password').fill(password)
  await page.getByLabel('Read-only').setChecked(readOnly)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.getByRole('heading', { name: 'Keyspace' }).waitFor()
}
