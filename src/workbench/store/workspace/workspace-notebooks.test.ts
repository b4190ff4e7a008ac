import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const entry = { file: 'a.ketrel-notebook.json', name: 'Weekly', cellCount: 1, rev: 'r0' }
const workspace = { id: '0123456789ab', name: 'shared', profiles: [], queries: [] }

test("another connection's cells replace the team's notebook only after a question", async () => {
  const cells = [{ id: 'x', kind: 'sql', content: 'select 1' }]
  const { session, bridge } = await openSessionStore({
    'workspace.current': () => ({ ...workspace, notebooks: [entry] }),
    'workspace.readNotebook': () => ({ name: 'Weekly', cells }),
    'workspace.writeNotebook': () => ({ ok: true, rev: 'r1', path: entry.file }),
  })
  const { refreshWorkspace, useWorkspace } = await import('./use-workspace')
  const notebooks = await import('./workspace-notebooks')
  const { addCell, replaceCells, setCellText, useNotebook } = await import('./use-notebook')
  const question = () => useWorkspace.getState().question
  const written = () => bridge.calls.filter(({ name }) => name === 'workspace.writeNotebook')

  await refreshWorkspace()
  await session.getState().connectSaved('a')
  await notebooks.openWorkspaceNotebook(entry.file)
  expect(useNotebook.getState().cells).toMatchObject(cells)
  await notebooks.saveNotebookToWorkspace()
  expect(written().map(({ args }) => args.slice(1))).toEqual([[entry.file, 'r0', false]])

  await session.getState().connectSaved('b')
  replaceCells([]) // its own, so the team's notebook still belongs to the other one
  setCellText(addCell('sql'), 'select 2')
  await notebooks.saveNotebookToWorkspace()
  expect([question(), written().length]).toMatchObject([{ reason: 'otherConnection' }, 1])
  await notebooks.openWorkspaceNotebook(entry.file)
  expect(question()).toMatchObject({ kind: 'replaceNotebook' })
  expect(useNotebook.getState().cells).toMatchObject([{ content: 'select 2' }])

  await session.getState().connectSaved('a')
  replaceCells([])
  setCellText(addCell('md'), '# Something else')
  await notebooks.saveNotebookToWorkspace()
  const [{ name }, ...file] = written().at(-1)!.args as [{ name: string }]
  expect([name, file]).toEqual(['Something else', [null, null, false]])
})
