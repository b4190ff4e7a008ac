/*
 * Drives the connection editor through its exported functions, on top of a session store whose
 * bridge calls get their answers from the test. The helper openEditor sets up both and hands them
 * over as one object, with shortcuts to type into the form, to read what was sent to the vault and
 * to read the editor's state. Where a test must act in the middle of a run, it deletes an answer,
 * waits for the call with bridge.held, acts, and then answers by hand.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const diagnosis = { cause: 'password-rejected', title: 'No', detail: 'No', fixes: [], raw: '' }

async function openEditor() {
  const store = await openSessionStore({
    'conn.test': ({ password }: { password: string }) =>
      password === 'right'
        ? { ok: true, serverVersion: 'PostgreSQL 16.2', stages: [] }
        : { ok: false, message: 'No', diagnosis, stages: [] },
    'vault.save': (config: object) => config,
    'vault.getConfig': (id: string) => saved().find((config) => config.id === id) ?? null,
  })
  type Saved = { id: string; name: string; password: string }
  // Rebuilt from the recorded vault.save calls, with the password blanked, because vault.getConfig
  // answers from this list and the page gets no secret back.
  const saved = () => {
    const calls = store.bridge.calls.filter(({ name }) => name === 'vault.save')
    return calls.map(({ args }) => ({ ...(args[0] as Saved), password: '' }))
  }
  // Imported only now, since the editor subscribes to the session store while its module loads.
  const editor = await import('./use-connection-editor')
  const type = (patch: object) => editor.changeForm((form) => ({ ...form, ...patch }))
  return { ...store, ...editor, type, saved, shown: editor.useConnectionEditor.getState }
}

test('a rejected password stores nothing and leaves the open session alone', async () => {
  const { session, connect, shown, saved, type } = await openEditor()
  await session.getState().connectSaved('a')
  type({ password: 'wrong', tag: 'staging' })
  await connect()
  expect(shown()).toMatchObject({ activity: 'idle', report: { ok: false, diagnosis } })
  // The failed test ends connect before storeSettings, so the tag is not stored either.
  expect([saved(), session.getState().settings.connectionTags]).toEqual([[], {}])
  expect(session.getState().activeConfig?.id).toBe('a')

  type({ password: 'right' })
  await connect()
  expect(saved()).toMatchObject([{ id: shown().form.id, name: 'postgres on localhost' }])
  expect(session.getState().settings.connectionTags).toEqual({ [shown().form.id]: 'staging' })
  expect(shown().form.password).toBe('') // stored now, and gone from the page
})

test('what is typed during a test is kept, and is not what gets saved', async () => {
  const { bridge, connect, shown, saved, type } = await openEditor()
  delete bridge.answers['conn.test']
  type({ password: 'right', name: 'First' })
  const connecting = connect()
  const test = await bridge.held('conn.test')
  type({ name: 'Second' })
  test.answer({ ok: true, serverVersion: 'PostgreSQL 16.2' })
  await connecting
  // The run passes on the form it read at its start. After the save, takeAsSaved replaces the form
  // only if it is still that same object, so "Second" stays as an unsaved change.
  expect(saved()[0]?.name).toBe('First')
  expect(shown().form.name).toBe('Second')
})

test('a failed connect is explained beside its connection, until that is saved anew', async () => {
  const { bridge, openEditor: open, saveConnection, session, shown, type } = await openEditor()
  const [a, b] = session.getState().savedConnections
  bridge.answers['vault.connectById'] = () => Promise.reject(new Error('Nobody there'))
  open(a!)
  await session.getState().connectSaved('a')
  expect(shown().report?.message).toBe('Nobody there')
  open(b!)
  expect(shown().report).toBeNull()
  // Opening clears the report, then reportFailedConnect brings it back because the last attempt
  // was for this id.
  open(a!)
  expect(shown().report?.message).toBe('Nobody there')
  type({ port: '5433' })
  // Saving remembers the failed attempt in triedBeforeSave, so reopening no longer reports it.
  await saveConnection()
  open(a!)
  expect(shown().report).toBeNull()
})

test('nothing connects without the protection that was chosen for it', async () => {
  const { bridge, connect, session, shown, saved, type } = await openEditor()
  bridge.answers['settings.set'] = () => Promise.reject(new Error('The disk is full'))
  // The tag gives storeSettings something to store; its failure ends connect before the connection
  // is saved or opened.
  type({ password: 'right', tag: 'staging' })
  await connect()
  expect(shown().report?.message).toContain('The disk is full')
  expect([saved(), session.getState().connectionState]).toEqual([[], 'idle'])
})

test('a cancelled test says nothing any more', async () => {
  const { bridge, connect, cancel, shown, saved } = await openEditor()
  delete bridge.answers['conn.test']
  const connecting = connect()
  const test = await bridge.held('conn.test')
  // Raises newestRun, so the answer below belongs to a run that is over: no report, no save.
  cancel()
  test.answer({ ok: true, serverVersion: 'PostgreSQL 16.2' })
  await connecting
  expect([shown().activity, shown().report, saved()]).toEqual(['idle', null, []])
})

test('whoever opens a connection leaves the form, and may come back while the tables are being read', async () => {
  const { bridge, connectAndLeave, session } = await openEditor()
  const canvas = () => session.getState().canvasMode
  const introspect = bridge.answers['conn.introspect']!
  delete bridge.answers['conn.introspect']
  session.getState().openDialog()
  const connecting = connectAndLeave('a')
  const tables = await bridge.held('conn.introspect')
  expect(canvas()).toBe('database')
  // The user comes back while the tables are still held; the end of the connect must not move them
  // away again.
  session.getState().openDialog()
  bridge.answers['conn.introspect'] = introspect
  tables.answer(schemaOf('public'))
  await connecting
  expect(canvas()).toBe('connections')

  // Now a lost session goes on instead of a new one starting, so connectAndLeave itself has to
  // switch to the database.
  session.getState().handleWorkerReset()
  await connectAndLeave('a')
  expect(canvas()).toBe('database')
})

test('a form that was left with changes comes back with them', async () => {
  const { openEditor: open, session, hasChanges, discardChanges, shown, type } = await openEditor()
  const [a, b] = session.getState().savedConnections
  open(a!)
  type({ host: 'elsewhere' })
  // Leaving sets the changed form aside under its id, or under one shared key for a new
  // connection.
  open(null)
  type({ name: 'New one' })
  open(b!)
  expect(hasChanges(shown())).toBe(false)
  const { useConnectionDraft } = await import('../store/workspace/use-connection-draft')
  // Marks "linked" as prefilled. It has no saved connection either, so it shares the key of "New
  // one", whose changes must survive its opening and leaving.
  useConnectionDraft.getState().setDraft('linked')
  open({ ...b!, id: 'linked' })
  open(null)
  expect(shown().form.name).toBe('New one')
  open(a!)
  expect(shown().form.host).toBe('elsewhere')
  // Drops the changes for good, so leaving and reopening shows the stored host.
  discardChanges()
  open(b!)
  open(a!)
  expect(shown().form.host).toBe('localhost')
})
