// The assistant as one of the coding agents on this computer: the user chooses its program and model, it reads real
// rows, proposes a change that the user decides on, and goes with the application. Both agents are stand-ins that ask
// a scripted model.
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AiEvent } from '../src/shared/ai/ai-event'
import type { AiCliProvider } from '../src/shared/ai/cli-agents'
import { newDataFolder, startApplication } from './support/application'
import { installAgent } from './support/coding-agents'
import { connectInWindow } from './support/connect-in-window'
import { chooseFile } from './support/choose-file'
import { startModelServer } from './support/model-server'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { openTestStore } from './support/store'

const model = await startModelServer()
const agents = {
  codex: installAgent('codex', model.url),
  'claude-code': installAgent('claude-code', model.url),
}

test('the chosen program says what it offers, and is told what the user chose', async () => {
  const app = await startApplication() // its settings name an agent's program that does not exist
  const { page } = app
  await page.getByRole('button', { name: 'Connect', exact: true }).waitFor()
  await page.keyboard.press('Control+Comma')
  const sections = page.getByRole('navigation', { name: 'Settings sections' })
  await sections.getByRole('button', { name: 'AI' }).click()
  const choose = async (list: string, option: string) => {
    await page.getByRole('combobox', { name: list }).click()
    await page.getByRole('option', { name: option }).click()
  }
  await choose('Provider', 'Codex')
  await page.getByText('Codex was not found at the path you set.').waitFor()
  for (const path of [agents['claude-code'].path, agents.codex.path]) {
    await chooseFile(
      page,
      path,
      page.getByRole('button', { name: 'Choose the Codex program' }).click(),
    )
    if (path !== agents.codex.path)
      await page.getByText('(or codex.exe / .cmd on Windows)').waitFor()
  }
  await page.getByText('Signed in · ChatGPT Pro 20x Subscription').waitFor()
  await page
    .getByRole('button', { name: 'Model: Codex · GPT-6 Astra' })
    .waitFor({ timeout: 100_000 }) // it starts the agent anew
  await choose('Reasoning', 'High')
  await choose('Speed', 'Fast')

  model.answers.push('Hello.')
  await page.evaluate(async () => {
    const messages = [{ role: 'user' as const, content: 'Hello' }]
    await ketrel.ai.chat({ requestId: 'r', messages })
  })
  await expect
    .poll(() => model.requests)
    .toMatchObject([{ model: 'gpt-6-astra', reasoning_effort: 'high', service_tier: 'fast' }])
  await app.quit()
})

test('both agents read, propose and wait for the user, and end with the application', async () => {
  const database = await createPostgresDatabase('postgres18')
  const orders = 'CREATE TABLE orders AS SELECT generate_series(1, 7) id'
  await runOnPostgres('postgres18', database, orders)
  const dataFolder = newDataFolder()
  const store = openTestStore({ folder: dataFolder })
  store.settings.setSetting('aiCodexPath', agents.codex.path)
  store.settings.setSetting('aiClaudeCodePath', agents['claude-code'].path)
  store.close()
  const agentFolder = join(dataFolder, 'ai-cli')
  const leftByCrash = join(agentFolder, 'mcp-4711.json')
  mkdirSync(agentFolder)
  writeFileSync(leftByCrash, '{"token":"old"}')

  const app = await startApplication(dataFolder)
  expect(existsSync(leftByCrash)).toBe(false)
  await connectInWindow(app.page, database)
  await app.page.locator('.view-lines').waitFor()

  const ask = (aiProvider: AiCliProvider) =>
    app.page.evaluate(async (aiProvider) => {
      const [saved] = await ketrel.vault.list()
      await ketrel.settings.set({ aiProvider, connectionAiRowData: { [saved!.id]: true } })
      const heard: AiEvent[] = []
      Object.assign(window, { heard })
      ketrelEvents.on('ketrel:ai:event', (event) => heard.push(event))
      const schema = await ketrel.conn.introspect()
      const messages = [{ role: 'user' as const, content: 'Delete the orders after 5' }]
      return ketrel.ai.chat({ requestId: aiProvider, messages, schema, agent: true })
    }, aiProvider)
  const last = () =>
    app.page.evaluate(() => (window as unknown as { heard: AiEvent[] }).heard.at(-1))
  const count = { sql: 'SELECT count(*) AS orders FROM orders' }
  const change = { sql: 'DELETE FROM orders WHERE id > 5', summary: 'Deletes 2 orders.' }
  const untilTheCard = [
    { calls: [{ name: 'query_database', args: count }] },
    { calls: [{ name: 'propose_change', args: change }] },
  ]

  for (const provider of ['codex', 'claude-code'] as const) {
    model.requests.length = 0
    model.answers.push(...untilTheCard, 'Then they stay.')
    await ask(provider)
    await expect.poll(last).toMatchObject({ kind: 'action', args: change })
    expect(model.requests[1]!.messages.at(-1)!.content).toMatch(/"orders":"?7/)
    await app.page.evaluate(async (requestId) => {
      const { heard } = window as unknown as { heard: AiEvent[] }
      const card = heard.at(-1)
      if (card?.kind !== 'action') throw new Error('There is no card.')
      await ketrel.ai.actionResult({ requestId, callId: card.callId, outcome: 'rejected' })
    }, provider)
    await expect.poll(last).toEqual({ kind: 'done', requestId: provider })
    expect(model.requests[2]!.messages.at(-1)!.content).toContain('rejected')
  }

  model.answers.push(...untilTheCard)
  await ask('claude-code')
  await expect.poll(last).toMatchObject({ kind: 'action' })
  await app.quit()
  expect(readdirSync(agentFolder)).toEqual(['empty'])
  await expect.poll(() => Object.values(agents).some((agent) => agent.isRunning())).toBe(false)
})
