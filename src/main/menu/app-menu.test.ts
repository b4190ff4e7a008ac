/*
 * Builds the menu template from fixed facts and checks its items as one flat list: which channels
 * and pages they reach, which shortcuts they show, and on which platform or build they appear. The
 * two mocks are shared by the whole file and are not reset, so the first test counts on being the
 * first to choose items.
 */
import { expect, test, vi } from 'vitest'
import { MENU_OPERATIONS, menuChannel } from '../../shared/bridge/channels'
import { appMenuTemplate } from './app-menu'

const facts = {
  platform: 'linux',
  packaged: true,
  projectPage: 'https://example.org/ketrel',
} as const
const send = vi.fn()
const openPage = vi.fn()

function items(changed: Partial<Record<keyof typeof facts, unknown>> = {}) {
  const bar = appMenuTemplate({ ...facts, ...changed } as typeof facts, { send, openPage })
  return bar.flatMap(({ items }) => items.filter((item) => item.kind !== 'separator'))
}

test('every command of the menu has one item', () => {
  for (const item of items()) if (item.kind === 'command') item.choose()
  const sent = send.mock.calls.map(([channel]: string[]) => channel)
  // Sorting both sides leaves the order of the menu free, but a missing or doubled channel still
  // fails.
  expect(sent.sort()).toEqual(MENU_OPERATIONS.map(menuChannel).sort())
  expect(openPage.mock.calls).toEqual([
    ['https://example.org/ketrel'],
    ['https://example.org/ketrel/issues'],
  ])
})

test.each([
  ['Run All', 'CmdOrCtrl+Shift+Return'],
  ['Export Results as CSV…', 'CmdOrCtrl+Shift+E'],
  ['Export Results as JSON…', undefined],
  ['Keyboard Shortcuts…', 'CmdOrCtrl+/'],
])('%s has the keys %s', (label, shortcut) => {
  expect(items().find((item) => item.label === label)?.shortcut).toBe(shortcut)
})

test.each([
  ['Reload', {}, { packaged: false }],
  ['Close Window', {}, { platform: 'darwin' }],
  ['Quit', { platform: 'darwin' }, {}],
  ['Report a Bug', { projectPage: undefined }, {}],
])('%s is only where it belongs', (label, without, having) => {
  const isThere = (item: { label: string }) => item.label === label
  // Each case must be absent and present in turn. On macOS the label is "Quit Ketrel", so a plain
  // "Quit" is not found there.
  expect([items(without).some(isThere), items(having).some(isThere)]).toEqual([false, true])
})
