import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test('settings that could not be read are never overwritten', async () => {
  let isReadable = false
  const { session, bridge, settings } = await openSessionStore({
    'settings.get': () => {
      if (!isReadable) throw new Error('The store is locked.')
      return settings
    },
  })
  Object.assign(settings, { connectionTags: { a: 'prod' }, theme: 'dark' })

  await session.getState().setConnectionTag('b', 'dev')
  expect(await session.getState().updateSettings({ theme: 'light' })).toContain('locked')
  expect(bridge.calls.some(({ name }) => name === 'settings.set')).toBe(false)
  const { useUpdateToasts } = await import('../use-update-toasts')
  expect(useUpdateToasts.getState().toasts).toMatchObject([{ detail: 'The store is locked.' }])

  isReadable = true
  await session.getState().setConnectionTag('b', 'dev')
  expect(settings).toEqual({ connectionTags: { a: 'prod', b: 'dev' }, theme: 'dark' })
})

test('a map made from the defaults is not written over the stored one', async () => {
  let isReadable = false
  const { session, settings } = await openSessionStore({
    'settings.get': () => {
      if (!isReadable) throw new Error('The store is locked.')
      return settings
    },
  })
  Object.assign(settings, { favoriteSchemas: { a: ['crm'] } })
  isReadable = true
  const patch = { favoriteSchemas: { b: ['public'] } }
  expect(await session.getState().updateSettings(patch)).toContain('again')
  expect(session.getState().settings.favoriteSchemas).toEqual({ a: ['crm'] })
  expect(settings.favoriteSchemas).toEqual({ a: ['crm'] })
})

test('the tag of a copied connection outlives a failed reading of it, and changes made meanwhile', async () => {
  const { session, bridge, settings } = await openSessionStore()
  settings.connectionTags = { copy: 'prod' }
  delete bridge.answers['settings.get']
  const reload = session.getState().loadSettings()
  ;(await bridge.held('settings.get')).fail('The store is locked.')
  await reload

  const changes = ['a', 'b'].map((id) => session.getState().setConnectionTag(id, 'dev'))
  ;(await bridge.held('settings.get')).answer({ ...settings })
  await Promise.all(changes)
  expect(settings.connectionTags).toEqual({ copy: 'prod', a: 'dev', b: 'dev' })
})

test('an answer brings its own keys and the flags of secrets, not what changed since', async () => {
  const { session, bridge } = await openSessionStore()
  delete bridge.answers['settings.set']
  const update = session.getState().updateSettings({ openrouterApiKey: 'sk-new', mcpPort: 80 })
  const sent = await bridge.held('settings.set')
  session.getState().setSidebarWidth(263.5)
  sent.answer({
    sidebarWidth: 300,
    openrouterApiKey: '',
    hasOpenrouterApiKey: true,
    mcpPort: 47_321,
  })
  expect(await update).toBeNull()
  expect(session.getState().settings).toMatchObject({
    sidebarWidth: 264,
    openrouterApiKey: '',
    hasOpenrouterApiKey: true,
    mcpPort: 47_321,
  })
})

test.each([
  [100, 200],
  [600, 520],
  [Number.NaN, 264],
])('a sidebar dragged to %d is %d wide', async (dragged, width) => {
  const { session } = await openSessionStore()
  session.getState().setSidebarWidth(dragged)
  expect(session.getState().settings.sidebarWidth).toBe(width)
})
