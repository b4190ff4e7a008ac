// A role made in the roles editor logs in, and may do exactly what was ticked.

import pg from 'pg'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

const ROLE = `clerk ${process.pid}`
const TEAM = `team ${process.pid}`
const BOSS = `boss ${process.pid}`
let app: RunningApplication
let database: string
const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await onServer(`CREATE TABLE orders (id int); INSERT INTO orders VALUES (1)`)
  app = await startApplication()
  await app.page.evaluate(() => ketrel.settings.set({ auditAllConnections: true }))
  await connectInWindow(app.page, database)
  await app.page.locator('.monaco-editor .view-lines').waitFor()
})
afterAll(async () => {
  for (const role of [ROLE, BOSS, TEAM]) {
    await onServer(`DROP OWNED BY "${role}" CASCADE; DROP ROLE "${role}"`).catch(() => {})
  }
  await app?.quit()
})

const editor = () => app.page.getByRole('dialog', { name: 'Roles and privileges' })
const button = (name: string | RegExp) => editor().getByRole('button', { name, exact: true })
const inList = (role: string) => editor().getByRole('button', { name: new RegExp(`^${role}`) })
const apply = async (sql: string) => {
  await button('Preview SQL').click()
  await editor().getByLabel('SQL preview').getByText(sql).waitFor()
  await button('Apply').click()
  await editor().getByText('Applied 1 statement.').waitFor()
}

test('a role is made, gets a right, and is dropped', async () => {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('roles and')
  await page.keyboard.press('Enter')
  await button('New role').click()
  await page.keyboard.type(ROLE)
  await editor().getByLabel('Password').fill("it's \\ secret")
  await apply("PASSWORD '********'")

  const client = new pg.Client({
    ...{ ...servers.postgres18, database, user: ROLE, password: "it's \\ secret" },
  })
  await client.connect()
  await expect(client.query('SELECT FROM orders')).rejects.toThrow('permission denied')

  await editor().getByRole('tab', { name: 'Table privileges' }).click()
  const mayRead = editor().getByRole('checkbox', { name: 'SELECT on public.orders' })
  await mayRead.check()
  await apply('GRANT SELECT')
  await inList(ROLE).click() // again
  await expect.poll(() => mayRead.isChecked()).toBe(true)
  expect((await client.query('SELECT id FROM orders')).rows).toEqual([{ id: 1 }])
  await expect(client.query('DELETE FROM orders')).rejects.toThrow('permission denied')
  await client.end()

  const audited = await page.evaluate(() => ketrel.audit.list({}))
  expect(audited).toMatchObject([{ source: 'health' }, { source: 'health' }])
  expect(JSON.stringify(audited)).not.toMatch(/SCRAM|secret/)

  await button('Drop role').click()
  await button('Drop role').click()
  const question = page.getByRole('dialog', { name: 'Run this statement?' })
  await question.getByRole('button', { name: 'Run' }).click()
  await editor()
    .getByText(/cannot be dropped because some objects depend on it/)
    .waitFor()
})

test('what another role granted is not called revoked', async () => {
  await onServer(`CREATE ROLE "${TEAM}"; CREATE ROLE "${BOSS}";
    GRANT "${TEAM}" TO "${BOSS}" WITH ADMIN OPTION;
    GRANT SELECT ON orders TO "${BOSS}" WITH GRANT OPTION;
    SET ROLE "${BOSS}"; GRANT "${TEAM}" TO "${ROLE}"; GRANT SELECT ON orders TO "${ROLE}"`)
  const { page } = app
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('roles and')
  await page.keyboard.press('Enter')
  await inList(ROLE).click()
  await editor().getByRole('tab', { name: 'Role' }).click()
  await editor().getByRole('checkbox', { name: TEAM }).click()
  await button('Apply').click()
  await editor()
    .getByText(/^Applied 1 statement\. This had no effect.*REVOKE/)
    .waitFor()
  await expect.poll(() => editor().getByRole('checkbox', { name: TEAM }).isChecked()).toBe(true)

  await editor().getByRole('tab', { name: 'Table privileges' }).click()
  await editor().getByRole('checkbox', { name: 'SELECT on public.orders' }).click()
  await button('Apply').click()
  await editor()
    .getByText(/had no effect.*REVOKE SELECT/)
    .waitFor()
  await editor().getByRole('tab', { name: 'Role' }).click()

  // What is staged is not for the next server.
  await editor().getByLabel('Connections').fill('3')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('disconnect')
  await page.keyboard.press('Enter')
  await editor().waitFor({ state: 'detached' })
})
