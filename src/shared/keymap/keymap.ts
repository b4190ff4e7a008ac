// Every shortcut of the application, once: the menu, the key handlers, the hints and the cheat sheet all
// read this table.

import { MENU_OPERATIONS, menuChannel, type MenuChannel } from '../bridge/channels'

export interface Chord {
  readonly key: string // a letter in lower case, a digit, a punctuation character or a key's name
  readonly mod?: boolean // Command on macOS, Ctrl elsewhere
  readonly shift?: boolean
  readonly alt?: boolean
}

/** Where the focus must be for the binding to work. A global one works everywhere. */
export type BindingScope = 'global' | 'editor' | 'view' | 'grid' | 'results'

export interface Binding {
  readonly id: BindingId // for a global binding, also the id of its command
  readonly chord: Chord
  readonly altChords?: readonly Chord[] // matched, never shown
  readonly keys?: string // shown in place of the chord when the binding stands for several keys
  readonly label: string
  readonly category: BindingCategory
  readonly scope: BindingScope
  readonly menuChannel?: MenuChannel // set when the application menu has an item for it
}

export const BINDING_CATEGORIES = ['General', 'Query', 'Tabs', 'View', 'Editor', 'Grid'] as const
export type BindingCategory = (typeof BINDING_CATEGORIES)[number]

// The first global match wins, and the cheat sheet keeps this order. Mod+H is left free: it hides the
// application on macOS and is find-and-replace in the editor elsewhere.
const KEYS = [
  anywhere('palette', 'Mod+k', 'Command palette', 'General'),
  anywhere('toggleAi', 'Mod+l', 'Toggle AI panel', 'General'),
  anywhere('cheatSheet', 'Mod+/', 'Keyboard shortcuts', 'General'),
  anywhere('newTab', 'Mod+t', 'New query tab', 'Tabs'),
  anywhere('closeTab', 'Mod+w', 'Close tab', 'Tabs'),
  anywhere('runQuery', 'Mod+Enter', 'Run selection / at cursor', 'Query'),
  anywhere('runQueryAll', 'Mod+Shift+Enter', 'Run all', 'Query'),
  anywhere('safeRun', 'Mod+Alt+Enter', 'Safe Run (dry run a write)', 'Query'),
  anywhere('cancelQuery', 'Mod+.', 'Cancel query', 'Query'),
  anywhere('history', 'Mod+Shift+h', 'Query history', 'Query'),
  anywhere('exportCsv', 'Mod+Shift+e', 'Export results as CSV', 'Query'),
  anywhere('toggleSidebar', 'Mod+b', 'Toggle sidebar', 'View'),
  anywhere('toggleEditor', 'Mod+j', 'Toggle query editor', 'View'),
  anywhere('toggleRightSidebar', 'Mod+Shift+b', 'Toggle right sidebar (Details)', 'View'),
  anywhere('presentationMode', 'Mod+Shift+m', 'Presentation mode (mask sensitive data)', 'View'),
  anywhere('nextTab', 'Mod+Shift+]', 'Next tab', 'Tabs'),
  anywhere('prevTab', 'Mod+Shift+[', 'Previous tab', 'Tabs'),
  anywhere('nextPane', 'Mod+Alt+]', 'Next pane', 'Tabs'),
  anywhere('prevPane', 'Mod+Alt+[', 'Previous pane', 'Tabs'),
  anywhere('selectTab', 'Mod+1', 'Go to tab 1–9', 'Tabs'), // see selectTabIndex for the other digits
  anywhere('codegen', 'Mod+Shift+g', 'Codegen dialog', 'View'),
  anywhere('notebook', 'Mod+Shift+n', 'Notebook dialog', 'View'),
  anywhere('schemaDiff', 'Mod+Shift+d', 'Schema diff', 'View'),
  anywhere('settings', 'Mod+,', 'Settings', 'General'),
  anywhere('commitEdits', 'Mod+s', 'Commit changes / save SQL file', 'Query'),
  anywhere('saveFileAs', 'Mod+Shift+s', 'Save SQL as…', 'Query'),
  anywhere('openFile', 'Mod+o', 'Open SQL file…', 'Query'),
  anywhere('refresh', 'Mod+r', 'Refresh table data', 'Query'),

  inEditor('formatSql', 'Mod+i', 'Beautify SQL', 'Mod+Shift+f'),
  inEditor('askAi', 'Mod+Shift+l', 'Ask AI about selection'),
  inEditor('toggleComment', 'Mod+/', 'Toggle line comment (in editor)'),
  inEditor('fontBigger', 'Mod+=', 'Larger editor font'),
  inEditor('fontSmaller', 'Mod+-', 'Smaller editor font'),
  inEditor('fontReset', 'Mod+0', 'Reset editor font size'),
  inEditor('wordWrap', 'Alt+z', 'Toggle word wrap'),

  within('view', 'closeFullPage', 'Escape', 'Close Settings / History / Monitor', 'View'),
  within('grid', 'gridMove', 'ArrowDown', 'Move the cell selection', 'Grid', '↑ ↓ ← →'),
  within('grid', 'gridNextCell', 'Tab', 'Next / previous cell', 'Grid', 'Tab / ⇧Tab'),
  within('grid', 'gridRowDetail', 'Enter', 'Row details', 'Grid'),
  within('grid', 'gridCellDetail', 'Space', 'Cell value viewer', 'Grid'),
  within('grid', 'gridEdit', 'F2', 'Edit cell (edit mode)', 'Grid'),
  within('grid', 'gridCopy', 'Mod+c', 'Copy cell', 'Grid'),
  within('grid', 'gridPaste', 'Mod+v', 'Paste cells (edit mode)', 'Grid'),
  within('grid', 'gridSetNull', 'Mod+Shift+Backspace', 'Set NULL (edit mode)', 'Grid', '⇧⌘⌫'),
  within('grid', 'gridDuplicate', 'Mod+d', 'Duplicate row / fill down (edit mode)', 'Grid'),
  within('grid', 'gridDelete', 'Mod+Backspace', 'Delete / restore rows (edit mode)', 'Grid', '⌘⌫'),
  within('grid', 'gridReplace', 'Mod+Shift+h', 'Find & replace (edit mode)', 'Grid'),
  within('grid', 'gridPeek', 'Alt+Enter', 'Show the referenced row', 'Grid'),
  within('grid', 'gridFind', 'Mod+f', 'Find in results', 'Grid'),
  within('grid', 'gridClear', 'Escape', 'Clear selection / close find', 'Grid'),
  within(
    'results',
    'resultCycle',
    'Alt+ArrowRight',
    'Previous / next statement result',
    'Grid',
    '⌥← / ⌥→',
  ),
  within('view', 'osRun', 'Mod+Enter', 'Run search / SQL (OpenSearch)', 'Query'),
  within(
    'view',
    'redisCliHistory',
    'ArrowUp',
    'Previous / next command (Redis CLI)',
    'Query',
    '↑ / ↓',
  ),
]

export type BindingId = (typeof KEYS)[number]['id']
/** The bindings that work wherever the focus is. Each is also the name of a command. */
export type GlobalBindingId = Extract<(typeof KEYS)[number], { scope: 'global' }>['id']
export const KEYMAP: readonly Binding[] = KEYS

const byId = new Map(KEYMAP.map((binding) => [binding.id, binding]))

export function binding(id: BindingId): Binding {
  return byId.get(id)!
}

function anywhere<Id extends string>(
  id: Id,
  keys: string,
  label: string,
  category: BindingCategory,
) {
  const operation = MENU_OPERATIONS.find((name) => name === id)
  return {
    id,
    chord: chord(keys),
    label,
    category,
    scope: 'global' as const,
    ...(operation && { menuChannel: menuChannel(operation) }),
  }
}

function inEditor<Id extends string>(id: Id, keys: string, label: string, also?: string) {
  return {
    id,
    chord: chord(keys),
    label,
    category: 'Editor' as const,
    scope: 'editor' as const,
    ...(also && { altChords: [chord(also)] }),
  }
}

function within<Id extends string>(
  scope: 'view' | 'grid' | 'results',
  id: Id,
  keys: string,
  label: string,
  category: BindingCategory,
  shown?: string,
) {
  return { id, chord: chord(keys), label, category, scope, ...(shown && { keys: shown }) }
}

/** "Mod+Shift+e" → { mod, shift, key: "e" } */
function chord(keys: string): Chord {
  const parts = keys.split('+')
  const key = parts.pop() ?? ''
  return {
    key,
    ...(parts.includes('Mod') && { mod: true }),
    ...(parts.includes('Shift') && { shift: true }),
    ...(parts.includes('Alt') && { alt: true }),
  }
}
