// Connects the window to a database of PostgreSQL 18 as a user does, through the form it starts with.
import type { Page } from 'playwright-core'
import { servers } from './servers'

export async function connectInWindow(
  page: Page,
  database: string,
  { host, port } = { host: servers.postgres18.host, port: servers.postgres18.port },
): Promise<void> {
  const { password } = servers.postgres18
  await page
    .getByLabel('Host')
    .fill(host)
    .catch(async (cause: Error) => {
      const shown = await page.locator('body').innerText()
      throw new Error(`There is no form to connect with. The window shows:\n${shown}`, { cause })
    })
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Database').fill(database)
  await page.locator('#conn-password').fill(password)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
}
