// Connects the window to a stand-in cluster as a user does, through the form it starts with.
import type { Page } from 'playwright-core'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'

export async function connectToOpenSearch(
  page: Page,
  { host, port, user, password }: ConnectionConfig,
): Promise<void> {
  await page.getByRole('radio', { name: 'OpenSearch' }).click()
  await page.getByLabel('Host').fill(host)
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('User').fill(user)
  await page.getByLabel('Password').fill(password)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
}
