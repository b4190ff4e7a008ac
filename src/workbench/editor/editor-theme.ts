// Colours the code editor like the rest of the page. It takes colours only as hex numbers, so its theme is
// made anew from the design tokens whenever the page's colours change.

import { monaco } from './monaco'

export const KETREL_THEME_ID = 'ketrel-current'

// Runs when this module loads, not with the first editor: the library sets up its services for the theme, and
// both together would make the page freeze for longer.
defineTheme()
window.addEventListener('ketrel:theme-changed', defineTheme)

function defineTheme(): void {
  const color = readTokens()
  const text = (token: string) => color(token).slice(1, 7) // without # and opacity
  const transparent = '#00000000'
  monaco.editor.defineTheme(KETREL_THEME_ID, {
    base: document.documentElement.classList.contains('dark') ? 'vs-dark' : 'vs',
    inherit: false,
    rules: [
      { token: '', foreground: text('--foreground'), background: text('--background') },
      { token: 'keyword', foreground: text('--code-keyword') },
      { token: 'string', foreground: text('--code-string') },
      { token: 'number', foreground: text('--code-number') },
      { token: 'function', foreground: text('--code-function') },
      { token: 'comment', foreground: text('--code-comment') },
      { token: 'variable', foreground: text('--warning-text') },
    ],
    colors: {
      foreground: color('--foreground'),
      focusBorder: color('--accent'),
      'editor.background': color('--background'),
      'editor.foreground': color('--foreground'),
      'editor.lineHighlightBackground': color('--code-line'),
      'editor.lineHighlightBorder': transparent,
      'editor.selectionBackground': mixed(color('--accent'), 0.3),
      'editor.inactiveSelectionBackground': mixed(color('--accent'), 0.16),
      'editor.selectionHighlightBackground': mixed(color('--accent'), 0.13),
      'editor.wordHighlightBackground': mixed(color('--foreground'), 0.08),
      'editor.wordHighlightStrongBackground': mixed(color('--foreground'), 0.08),
      'editor.wordHighlightTextBackground': mixed(color('--foreground'), 0.08),
      'editor.findMatchBackground': mixed(color('--warning'), 0.45),
      'editor.findMatchHighlightBackground': mixed(color('--warning'), 0.22),
      'editor.findRangeHighlightBackground': color('--hover'),
      'editor.foldBackground': color('--hover'),
      'editor.hoverHighlightBackground': transparent,
      'editorCursor.foreground': color('--accent'),
      'editorLineNumber.foreground': color('--text-3'),
      'editorLineNumber.activeForeground': color('--foreground'),
      'editorGutter.background': color('--background'),
      'editorGutter.foldingControlForeground': color('--text-3'),
      'editorIndentGuide.background1': color('--line-soft'),
      'editorIndentGuide.activeBackground1': color('--line'),
      'editorWhitespace.foreground': color('--line-strong'),
      'editorBracketMatch.background': color('--control'),
      'editorBracketMatch.border': transparent,
      'editorError.foreground': color('--danger'),
      'editorWarning.foreground': color('--warning'),
      'editorInfo.foreground': color('--accent'),
      'editorOverviewRuler.border': transparent,
      'editorOverviewRuler.errorForeground': color('--danger'),
      'editorOverviewRuler.findMatchForeground': mixed(color('--warning'), 0.6),
      'editorOverviewRuler.selectionHighlightForeground': mixed(color('--accent'), 0.5),
      'editorOverviewRuler.wordHighlightForeground': color('--line-strong'),
      'editorOverviewRuler.wordHighlightStrongForeground': color('--line-strong'),
      'editorOverviewRuler.wordHighlightTextForeground': color('--line-strong'),
      'editorWidget.background': color('--raised'),
      'editorWidget.foreground': color('--foreground'),
      'editorWidget.border': transparent,
      'editorHoverWidget.background': color('--raised'),
      'editorHoverWidget.foreground': color('--foreground'),
      'editorHoverWidget.border': color('--line'),
      'editorHoverWidget.statusBarBackground': color('--raised'),
      'editorSuggestWidget.background': color('--raised'),
      'editorSuggestWidget.border': color('--line'),
      'editorSuggestWidget.foreground': color('--foreground'),
      'editorSuggestWidget.highlightForeground': color('--accent-text'),
      'editorSuggestWidget.focusHighlightForeground': color('--on-fill'),
      'editorSuggestWidget.selectedBackground': color('--accent-fill'),
      'editorSuggestWidget.selectedForeground': color('--on-fill'),
      'editorSuggestWidget.selectedIconForeground': color('--on-fill'),
      'widget.shadow': mixed('#000000', 0.25),
      'widget.border': color('--line'),
      'input.background': color('--field'),
      'input.foreground': color('--foreground'),
      'input.border': color('--line-strong'),
      'input.placeholderForeground': color('--text-3'),
      'inputOption.activeBackground': color('--control-active'),
      'inputOption.activeForeground': color('--foreground'),
      'inputOption.activeBorder': transparent,
      'inputOption.hoverBackground': color('--control-hover'),
      'inputValidation.errorBackground': color('--raised'),
      'inputValidation.errorBorder': color('--danger'),
      'icon.foreground': color('--text-2'),
      'toolbar.hoverBackground': color('--control-hover'),
      'list.hoverBackground': color('--hover'),
      'list.activeSelectionBackground': color('--accent-fill'),
      'list.activeSelectionForeground': color('--on-fill'),
      'textLink.foreground': color('--accent-text'),
      'textCodeBlock.background': color('--control'),
      'scrollbar.shadow': transparent,
      'scrollbarSlider.background': color('--control'),
      'scrollbarSlider.hoverBackground': color('--control-hover'),
      'scrollbarSlider.activeBackground': color('--control-active'),
      ...symbolIcons(color('--text-2')),
    },
  })
  monaco.editor.setTheme(KETREL_THEME_ID)
}

/** The kinds of suggestions differ by shape; a colour for each would say nothing. */
function symbolIcons(foreground: string): Record<string, string> {
  const kinds = ['class', 'constant', 'enumerator', 'event', 'field', 'function', 'interface']
  const more = ['keyword', 'method', 'module', 'operator', 'property', 'snippet', 'struct']
  return Object.fromEntries(
    [...kinds, ...more, 'text', 'typeParameter', 'value', 'variable'].map((kind) => [
      `symbolIcon.${kind}Foreground`,
      foreground,
    ]),
  )
}

/**
 * Returns a function that reads a design token as #rrggbbaa. Mixing a colour with itself makes the browser
 * write it as numbers.
 */
function readTokens(): (token: string) => string {
  const probe = document.createElement('span')
  probe.hidden = true
  document.body.append(probe)
  const seen = new Map<string, string>()
  queueMicrotask(() => probe.remove())
  return (token) => {
    const known = seen.get(token)
    if (known) return known
    probe.style.color = `color-mix(in srgb, var(${token}), var(${token}))`
    const written = getComputedStyle(probe).color
    const numbers = written.match(/[\d.]+(?:e-?\d+)?/g)?.map(Number) ?? []
    const [red = 0, green = 0, blue = 0, opacity = 1] = numbers
    const hex = `#${[red, green, blue, opacity].map(hexByte).join('')}`
    seen.set(token, hex)
    return hex
  }
}

function mixed(hex: string, opacity: number): string {
  return hex.slice(0, 7) + hexByte(opacity)
}

function hexByte(share: number): string {
  const byte = Math.round(Math.min(1, Math.max(0, share)) * 255)
  return byte.toString(16).padStart(2, '0')
}
