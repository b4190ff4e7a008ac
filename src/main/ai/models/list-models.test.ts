/*
 * Checks where a model list comes from, which models it holds and what error goes with it, using
 * HTTP servers started for each test. The first test is one long sequence over a single cache
 * file: a live answer writes the file, the age helper shifts its time, and the next call reads it,
 * so the steps can't be reordered. The second test uses a server of its own that misbehaves, and
 * the third covers the local list, which has no cache.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { atEnd } from '../../../../tests/support/at-end'
import { startModelServer } from '../../../../tests/support/model-server'
import { listLocalModels, listOpenRouterModels } from './list-models'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-models-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))
const cachePath = join(folder, 'ai-models.json')

const HOUR = 3_600_000
/**
 * Moves the stored fetch time back instead of faking the clock. The models stay as they were, so a
 * call must have written the file before. Negative hours put the time in the future.
 */
const age = (hours: number) => {
  const cache = JSON.parse(readFileSync(cachePath, 'utf8'))
  writeFileSync(cachePath, JSON.stringify({ ...cache, fetchedAt: Date.now() - hours * HOUR }))
}

test('the list is kept for six hours, and shown for longer without a network', async () => {
  const server = await startModelServer()
  // Reduces the models to their ids but keeps source, error and fetchedAt, so one assertion can
  // cover both.
  const list = async (refresh = false) => {
    const answer = await listOpenRouterModels({ refresh }, { cachePath, url: server.modelsUrl })
    return { ...answer, models: answer.models.map(({ id }) => id) }
  }
  server.models.splice(0, 1, 'maker/first')
  await expect(list()).resolves.toMatchObject({ models: ['maker/first'], source: 'live' })
  server.models.push('maker/second')
  // At five hours the stored list still counts as fresh, so the model just added to the server
  // must not show up. At seven hours, below, it must.
  age(5)
  await expect(list()).resolves.toMatchObject({ models: ['maker/first'], source: 'cache' })
  age(7)
  await expect(list()).resolves.toMatchObject({ models: ['maker/first', 'maker/second'] })
  // The age comes out as minus one hour. It is below the six-hour limit, so without the check for
  // a negative age this list would pass as fresh until the clock caught up.
  age(-1) // the clock was wrong
  await expect(list()).resolves.toMatchObject({ source: 'live' })

  server.stop()
  const failed = {
    source: 'cache',
    error: expect.stringContaining('Check that this computer is online') as string,
  }
  // The refresh skips the fresh cache, the request fails, and the two cached models come back
  // together with the reason.
  await expect(list(true)).resolves.toMatchObject({ ...failed, models: { length: 2 } })
  // The file itself parses, but its one entry is no valid model. With no usable entry the cache
  // counts as absent, so nothing is left to fall back on.
  writeFileSync(cachePath, '{"fetchedAt":1,"models":[{"id":"broken"}]}')
  await expect(list()).resolves.toMatchObject({ ...failed, source: 'none', fetchedAt: 0 })
})

test('a list that never ends, or leads elsewhere, is given up', async () => {
  let toldLength = 0
  const server = createServer((request, response) => {
    if (request.url === '/moved') return void response.writeHead(302, { Location: '/' }).end()
    const part = Buffer.alloc(1 << 20, ' ')
    const send = () => {
      // Counts 1 MiB for each part. The next part goes out when the write before it calls back, so
      // a reader that stops also stops the count.
      toldLength += part.length
      if (!response.destroyed) response.write(part, send)
    }
    send()
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise((resolve) => server.once('listening', resolve))
  atEnd(() => server.closeAllConnections())
  const { port } = server.address() as { port: number }
  const url = `http://127.0.0.1:${port}`
  // No list is ever stored under this path, so a failure can't be covered up by a cached list.
  const list = (url: string) =>
    listOpenRouterModels({}, { cachePath: join(folder, 'none.json'), url })
  await expect(list(url)).resolves.toMatchObject({ error: 'The model list is too large.' })
  // 100 MiB is a loose bound, since parts can sit in socket buffers after the client has given up.
  expect(toldLength).toBeLessThan(100 << 20)
  await expect(list(`${url}/moved`)).resolves.toMatchObject({
    error: expect.stringContaining('redirect') as string,
  })
})

test('a local server is asked each time', async () => {
  const server = await startModelServer()
  // The repeated id must appear once, and the blank id and the entry without an id must vanish,
  // which leaves one model out of four.
  server.models.splice(0, 1, 'llama', 'llama', ' ', { name: 'nameless' })
  // The setting may hold the chat address; the address of the list is worked out from it.
  await expect(listLocalModels(`${server.url}/chat/completions`)).resolves.toMatchObject({
    source: 'live',
    models: [{ id: 'llama', vendor: 'local', tools: true, free: true }],
  })
  server.stop()
  await expect(listLocalModels(server.url)).resolves.toMatchObject({
    source: 'none',
    models: [],
    error: `Could not reach the local model at ${server.url}. Is Ollama (or LM Studio) running?`,
  })
})
