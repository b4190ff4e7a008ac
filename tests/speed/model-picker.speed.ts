// The model picker over the 400 models that a provider lists: each key is answered before the next.
import { afterAll, beforeAll, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { busyTime, holdTo } from '../support/measure'
import { startModelServer } from '../support/model-server'
import { createPostgresDatabase } from '../support/servers'

const KEY_MS = 25 // a frame, and some for drawing in software
let app: RunningApplication

beforeAll(async () => {
  const server = await startModelServer()
  const makers = ['anthropic', 'openai', 'google', 'qwen', 'tiny']
  // The makers take turns and each model is a day older than the one before: number 7 is
  // `google/chat-7`, created a week ago.
  const models = Array.from({ length: 400 }, (_, number) => ({
    id: `${makers[number % makers.length]}/chat-${number}`,
    created: Math.round(Date.now() / 1_000) - number * 86_400,
  }))
  // Changes the server's own list in place, with the 400 models in the position of its first
  // entry. It happens before the application starts, so the application cannot fetch the shorter
  // list.
  server.models.splice(0, 1, ...models)
  app = await startApplication(undefined, { KETREL_AI_MODELS_URL: server.modelsUrl })
  await connectInWindow(app.page, await createPostgresDatabase('postgres18'))
  await app.page.locator('.view-lines').waitFor()
  await app.page.keyboard.press('Control+l')
})
afterAll(() => app?.quit())

test('each key is answered at once', async () => {
  const { page } = app
  const times = new Map<string, number[]>()
  // Collects the times by kind of key over all rounds: the five queries give 24 samples for typed
  // keys, and five each for the arrow and for Backspace.
  async function press(what: string, key: string) {
    const time = await busyTime(page, () => page.keyboard.press(key))
    times.set(what, [...(times.get(what) ?? []), time])
  }
  for (const query of ['chat 3', 'qwen 1', 'tiny chat', 'a', '39']) {
    await page.getByRole('button', { name: /^Model: / }).press('Enter')
    // The list has to be open before the first key, or its opening would count towards that key.
    await page.getByRole('option').first().waitFor()
    for (const key of query) await press('a key', key)
    await press('an arrow key', 'ArrowUp')
    await press('taking a key back', 'Backspace')
    // Closes the picker, so that the next query begins with opening it anew.
    await page.keyboard.press('Escape')
  }
  for (const [what, samples] of times) holdTo(what, samples, KEY_MS)
})
