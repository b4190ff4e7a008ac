// Outside AI clients use the databases of a running Ketrel, as far as each connection allows it. The official
// client starts from the texts that the settings offer to copy, over HTTP and as a program.
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { McpAccess } from '../src/shared/settings/settings-shape'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { freePort } from '../scripts/free-port.mjs'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

/**
 * Sets up a database with seven orders, opens it in the application, turns on the MCP server and
 * connects two clients from the copied settings. Each test then sets the access with allow, calls
 * tools through ask and checks with countOrders what the database itself holds. The access rises
 * from off through schema and read to propose, and is lowered at the end. The first test changes
 * no rows and runs once for each client; the second deletes two, so it has to come after.
 */
let app: RunningApplication
let database: string
let connection: string
/**
 * The names return in the audit log, as in MCP: Editor / propose_change.
 */
const overHttp = new Client({ name: 'Editor', version: '1' })
const asProgram = new Client({ name: 'Desktop', version: '1' })

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  const orders = `CREATE TABLE orders (id int PRIMARY KEY, email text);
    INSERT INTO orders SELECT generate_series(1, 7), 'ann@example.org'`
  await runOnPostgres('postgres18', database, orders)
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await page.locator('.view-lines').waitFor()
  // The vault gives the id, which the tools take as an argument and the access setting as a key.
  connection = await page.evaluate(async () => (await ketrel.vault.list())[0]!.id)

  await button('Settings').click()
  await button('MCP server').click()
  const port = await freePort()
  await page.getByRole('textbox', { name: 'Port' }).fill(String(port))
  await page.keyboard.press('Enter')
  await page.getByLabel('Turn on the MCP server').click()
  await page.getByText(`Listening on 127.0.0.1:${port}`).waitFor()

  const editor = await copiedSetup('Cursor')
  const requestInit = { headers: editor.headers as Record<string, string> }
  await overHttp.connect(
    new StreamableHTTPClientTransport(new URL(editor.url as string), { requestInit }),
  )
  const program = await copiedSetup('Claude Desktop')
  await asProgram.connect(new StdioClientTransport(program as { command: string }))
  await button('Close settings').click()
})
afterAll(async () => {
  await Promise.all([overHttp.close(), asProgram.close()])
  await app?.quit()
})

const button = (name: string | RegExp) => app.page.getByRole('button', { name })

/**
 * Replaces the clipboard function before the click, so the copied text lands on the window object,
 * where a second call into the page can read it.
 */
async function copiedSetup(client: string): Promise<Record<string, unknown>> {
  const { page } = app
  await page.getByRole('tab', { name: client }).click()
  await page.evaluate(() => {
    navigator.clipboard.writeText = async (copied) => void Object.assign(window, { copied })
  })
  await button('Copy').last().click()
  const text = await page.evaluate(() => (window as unknown as { copied: string }).copied)
  return (JSON.parse(text) as { mcpServers: { ketrel: Record<string, unknown> } }).mcpServers.ketrel
}

/**
 * Sets the whole connectionMcpAccess value, with this connection as its one entry. The object is
 * passed as an argument because the function runs in the page and cannot see variables of the
 * test.
 */
const allow = (access: McpAccess) =>
  app.page.evaluate((connectionMcpAccess) => ketrel.settings.set({ connectionMcpAccess }), {
    [connection]: access,
  })

/**
 * A refusal comes back as text like any other answer, so the tests compare words and do not catch
 * errors.
 */
async function ask(client: Client, name: string, args: Record<string, unknown> = {}) {
  const result = await client.callTool({ name, arguments: { connection, ...args } })
  return (result as CallToolResult).content.map((part) => ('text' in part ? part.text : '')).join()
}

/**
 * Matches orders 6 and 7 out of 1 to 7, which gives the two rows to commit below.
 */
const change = { sql: 'DELETE FROM orders WHERE id > 5', summary: 'Removes two test orders.' }
const countOrders = async () =>
  (await runOnPostgres('postgres18', database, 'SELECT count(*)::int FROM orders'))[0]!.count

test.each([
  ['over HTTP', overHttp],
  ['as a program', asProgram],
])('a client %s may do what the connection allows, and nothing more', async (_, client) => {
  const { sql } = change
  await allow('off')
  // With off, the connection is not even listed, and asking for it by id says that there is none.
  expect(await ask(client, 'list_connections')).toBe('[]')
  expect(await ask(client, 'get_schema')).toContain('No connection')
  await allow('schema')
  expect(await ask(client, 'get_schema')).toContain('public.orders (id int')
  expect(await ask(client, 'run_query', { sql })).toContain('does not allow read queries')
  await allow('read')
  // One of seven rows fits, hence truncated; its address must not reach the client in plain text.
  const rows = await ask(client, 'run_query', { sql: 'SELECT * FROM orders', max_rows: 1 })
  expect(JSON.parse(rows)).toMatchObject({ rows: [{ id: 1 }], truncated: true })
  expect(rows).not.toContain('ann@')
  expect(await ask(client, 'run_query', { sql })).toContain('for read-only statements')
  expect(await ask(client, 'propose_change', change)).toContain('does not allow proposed changes')
  expect(await countOrders()).toBe(7)
})

test('a change is previewed and committed in the window, or withdrawn with the right to it', async () => {
  const { page } = app
  await allow('propose')
  await page.getByRole('button', { name: 'Click to allow edits.' }).click()
  await page.getByRole('treeitem', { name: 'orders' }).dblclick()
  await page.getByRole('gridcell', { name: 'ann@example.org' }).first().click()
  await page.getByRole('region', { name: 'email' }).hover()
  await button('Edit email').click()
  await page.keyboard.type('half a val')
  // Not awaited here, because the call stays open until the change is committed or withdrawn.
  const proposed = ask(asProgram, 'propose_change', change)
  await button('Review').waitFor()
  await page.keyboard.type('ue') // nothing has taken its place
  expect(await page.getByLabel('email', { exact: true }).getByRole('textbox').inputValue()).toBe(
    'half a value',
  )
  await page.keyboard.press('Escape')
  await button('Review').click()
  await button(/^Preview with Safe Run/).click()
  const commit = button('Commit 2 rows')
  await commit.waitFor()
  // The preview has counted the two rows, yet the database still holds seven for others until the
  // commit.
  expect(await countOrders()).toBe(7)
  await commit.click()
  expect(JSON.parse(await proposed)).toMatchObject({ status: 'applied', rows_affected: 2 })
  expect(await countOrders()).toBe(5)

  const withdrawn = ask(overHttp, 'propose_change', { ...change, sql: 'DELETE FROM orders' })
  await button(/^Preview with Safe Run/).waitFor()
  // Lowering the access while the question is open ends the call, and the five orders remain.
  await allow('read')
  expect(await withdrawn).toContain('AI tool access to this connection was lowered.')
  expect(await countOrders()).toBe(5)
  const log = await app.page.evaluate(() => ketrel.audit.list({ text: 'MCP: ' }))
  // Newest first; the withdrawn change is recorded as well as the applied one.
  expect(log.map(({ statement }) => statement).slice(0, 2)).toEqual([
    '-- MCP: Editor / propose_change\nDELETE FROM orders',
    `-- MCP: Desktop / propose_change\n${change.sql}`,
  ])
})
