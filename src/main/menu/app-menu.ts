// The menu bar of the application. Its items do nothing by themselves: they send the page the name of a
// command, and the page decides whether it applies.

import type { DesktopShell, ShellFacts } from '../../desktop/desktop-shell'
import type { Menu, MenuBar, MenuItem, MenuRole } from '../../desktop/menu'
import { menuChannel, type MenuChannel, type MenuOperation } from '../../shared/bridge/channels'
import { binding, type BindingId } from '../../shared/keymap/keymap'
import type { PushToPage } from '../push-to-page'
import { openExternalIfSafe } from '../window/app-page'
import { accelerator } from './accelerator'

/**
 * Ties the template to the running shell: commands leave through the push function, while project
 * links go to the system by way of openExternalIfSafe.
 */
export function buildAppMenu(shell: DesktopShell, push: PushToPage): void {
  const openPage = (address: string) => openExternalIfSafe(address, shell.system)
  shell.installMenu(appMenuTemplate(shell.facts, { send: push, openPage }))
}

/**
 * What the items call when they are chosen. It is passed in, so the template can be built without
 * a shell, as the tests do with mocks.
 */
export interface MenuActions {
  readonly send: (channel: MenuChannel) => void
  readonly openPage: (address: string) => void
}

/**
 * Turns the facts into plain menu data and calls neither action until an item is chosen. Parts
 * that depend on the platform, the build or the project page are spread in as lists that may be
 * empty. Separators may therefore be placed freely around them, because the last step removes
 * those left without a neighbour.
 */
export function appMenuTemplate(
  { platform, packaged, projectPage }: Pick<ShellFacts, 'platform' | 'packaged' | 'projectPage'>,
  { send, openPage }: MenuActions,
): MenuBar {
  const isMac = platform === 'darwin'

  /** Returns the menu item of a key binding; none when the binding has no place in the menu. */
  const keyItem = (id: BindingId, label: string): MenuItem[] => {
    const channel = binding(id).menuChannel
    if (!channel) return []
    // Channel and shortcut come from the same binding, so a changed chord shows up here without an
    // edit. The result is a list so that callers can spread it, and an absent item adds nothing.
    return [{ kind: 'command', label, shortcut: accelerator(id), choose: () => send(channel) }]
  }
  // For operations without a key binding: the channel is derived from the operation itself, and
  // the item shows no shortcut.
  const item = (operation: MenuOperation, label: string): MenuItem => ({
    kind: 'command',
    label,
    choose: () => send(menuChannel(operation)),
  })
  // Unlike the other commands, a link sends nothing to the page; it goes straight to openPage.
  const link = (label: string, address: string): MenuItem => ({
    kind: 'command',
    label,
    choose: () => openPage(address),
  })

  // Goes into the bar on macOS only. Settings and Quit stand here for that platform and in the
  // File menu for the others, so a change to one place usually needs the same change in the other.
  const application: Menu = {
    label: 'Ketrel',
    items: [
      role('about', 'About Ketrel'),
      separator,
      ...keyItem('settings', 'Settings…'),
      separator,
      role('quit', 'Quit Ketrel', 'CmdOrCtrl+Q'),
    ],
  }

  const menus: Menu[] = [
    ...(isMac ? [application] : []),
    {
      label: 'File',
      items: [
        ...keyItem('newTab', 'New Query Tab'),
        ...keyItem('openFile', 'Open SQL File…'),
        item('openWorkspace', 'Open Workspace Folder…'),
        item('openDataFile', 'Open Data File…'),
        separator,
        ...keyItem('commitEdits', 'Save'),
        ...keyItem('saveFileAs', 'Save SQL As…'),
        separator,
        ...keyItem('exportCsv', 'Export Results as CSV…'),
        item('exportJson', 'Export Results as JSON…'),
        separator,
        ...keyItem('closeTab', 'Close Tab'),
        ...(isMac
          ? [role('close', 'Close Window', 'Shift+CmdOrCtrl+W')]
          : [
              separator,
              ...keyItem('settings', 'Settings…'),
              separator,
              role('quit', 'Quit', 'CmdOrCtrl+Q'),
            ]),
      ],
    },
    {
      label: 'Edit',
      items: [
        role('undo', 'Undo', 'CmdOrCtrl+Z'),
        role('redo', 'Redo', 'CmdOrCtrl+Shift+Z'),
        separator,
        role('cut', 'Cut', 'CmdOrCtrl+X'),
        role('copy', 'Copy', 'CmdOrCtrl+C'),
        role('paste', 'Paste', 'CmdOrCtrl+V'),
        role('selectAll', 'Select All', 'CmdOrCtrl+A'),
      ],
    },
    {
      label: 'View',
      items: [
        ...keyItem('toggleSidebar', 'Toggle Sidebar'),
        ...keyItem('toggleEditor', 'Toggle Query Editor'),
        ...keyItem('palette', 'Command Palette…'),
        ...keyItem('toggleAi', 'Toggle AI Panel'),
        item('splitPane', 'Split Pane Right'),
        separator,
        ...keyItem('refresh', 'Refresh'),
        separator,
        ...(packaged
          ? []
          : [
              role('reload', 'Reload', 'CmdOrCtrl+Alt+R'),
              role('developerTools', 'Toggle Developer Tools', 'CmdOrCtrl+Shift+I'),
              separator,
            ]),
        role('toggleFullScreen', 'Toggle Full Screen', isMac ? undefined : 'F11'),
      ],
    },
    {
      label: 'Database',
      items: [
        item('backup', 'Back Up Database…'),
        item('restore', 'Restore Database…'),
        separator,
        item('roles', 'Roles and Privileges…'),
        item('dbSearch', 'Search in Database…'),
        item('erDiagram', 'Show Diagram'),
      ],
    },
    {
      label: 'Query',
      items: [
        ...keyItem('runQuery', 'Run'),
        ...keyItem('runQueryAll', 'Run All'),
        ...keyItem('cancelQuery', 'Cancel'),
        separator,
        ...keyItem('history', 'Query History…'),
      ],
    },
    {
      label: 'Help',
      items: [
        ...keyItem('cheatSheet', 'Keyboard Shortcuts…'),
        separator,
        ...(projectPage
          ? [
              link('Ketrel on GitHub', projectPage),
              link('Report a Bug', `${projectPage}/issues`),
              separator,
            ]
          : []),
        item('supportBundle', 'Create Support Bundle…'),
      ],
    },
  ]
  // The order matters: a menu that holds nothing but separators becomes empty in the first step,
  // and only then can the filter drop it.
  return menus
    .map((menu) => ({ ...menu, items: withoutIdleSeparators(menu.items) }))
    .filter(({ items }) => items.length > 0)
}

/** Removes separators that do not stand between two items. */
function withoutIdleSeparators(items: readonly MenuItem[]): MenuItem[] {
  // Neighbours are looked up in the original list, so of several separators in a row the first one
  // stays. The index check drops leading ones, and the slice drops those with no real item after
  // them. For example, separator, A, separator, separator, B, separator becomes A, separator, B.
  return items.filter(
    (item, index) =>
      item.kind !== 'separator' ||
      (index > 0 &&
        items[index - 1]?.kind !== 'separator' &&
        items.slice(index).some(({ kind }) => kind !== 'separator')),
  )
}

/**
 * One object stands in many places of the template, so it must not be changed in place.
 */
const separator: MenuItem = { kind: 'separator' }

/**
 * A role item has no action of its own, only the name of the role. Without a shortcut the key is
 * left out entirely rather than set to undefined, as for full screen on macOS.
 */
function role(role: MenuRole, label: string, shortcut?: string): MenuItem {
  return { kind: 'role', role, label, ...(shortcut && { shortcut }) }
}
