import { expect, test } from 'vitest'
import { openTestStore } from '../../../tests/support/store'
import type { PageSender } from '../../desktop/desktop-shell'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { memoryOptionsFor } from '../ai/memory/memory-options'
import type { AppContext } from '../app-context'
import { memoryHandlers } from './memory-handlers'

const store = openTestStore()
for (const id of ['shop', 'crm']) {
  const place = { name: id, host: 'db', port: 5432, database: id, user: 'ada' }
  store.vault.saveConnection(ConnectionConfig.parse({ id, ...place, password: 'lovelace' }))
}
const handlers = memoryHandlers(store as unknown as AppContext)
const sender = {} as PageSender
const add = (request: object) =>
  handlers['ketrel:memory:add'](sender, { connectionId: 'shop', ...request } as never)
const notes = (id = 'shop') => handlers['ketrel:memory:list'](sender, id).map(({ text }) => text)

test('notes are written, changed and removed, each under its own connection', () => {
  const added = add({ text: ' Prices are  net. ' })
  if (!added.ok) throw new Error(added.error)
  const { id } = added.note
  expect(added.note).toMatchObject({
    text: 'Prices are net.',
    source: 'user',
    connectionId: 'shop',
  })
  expect(add({ text: 'Its user knows lovelace' })).toMatchObject({ ok: false })

  const change = (connectionId: string, text: string) =>
    handlers['ketrel:memory:update'](sender, { connectionId, id, text })
  expect(change('crm', 'Gross')).toEqual({ ok: false, error: 'That note is gone.' })
  expect(change('shop', 'prices are NET.')).toMatchObject({ ok: true })
  handlers['ketrel:memory:delete'](sender, { connectionId: 'crm', id })
  expect(notes()).toEqual(['prices are NET.'])
  handlers['ketrel:memory:delete'](sender, { connectionId: 'shop', id })
  expect(notes()).toEqual([])

  add({ connectionId: 'crm', text: 'Goes with its connection' })
  store.vault.deleteConnection('crm')
  expect(() => notes('crm')).toThrow('Notes can only be kept for a saved connection.')
  expect(store.database.prepare('SELECT * FROM ai_memory').all()).toEqual([])
})

test('while notes are off, only the assistant is kept from them', () => {
  const { memory, memoryTools } = memoryOptionsFor(store.database, 'shop', {
    settings: () => store.settings.read(),
    saved: true,
    secrets: () => ['lovelace'],
  })
  expect(memory()).toBeNull()
  add({ text: 'Prices are net.', source: 'agent' })
  expect(memory()).toMatchObject({ count: 1 })
  expect(memoryTools!.checkRemember('prices are net.')).toBe('Already remembered.')
  expect(memoryTools!.resolveForget('m:nobody').ok).toBe(false)

  store.settings.setSetting('connectionAiMemory', { shop: false })
  expect(memory()).toBeNull()
  expect(memoryTools!.checkRemember('Something new')).toContain('turned off')
  expect(add({ text: 'A', source: 'agent' })).toMatchObject({
    error: expect.stringMatching('is off'),
  })
  expect(add({ text: 'B', source: 'mcp:Editor' })).toMatchObject({ ok: true })
  expect(notes()).toHaveLength(2)
  expect(() => add({ text: 'C', source: 'mcp:' })).toThrow('Unknown source for a note.')
})
