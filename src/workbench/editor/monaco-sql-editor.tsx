// The code editor itself. It is a separate module, loaded when the first editor is shown.

import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { markFindings } from './migrations/mark-findings'
import { useSession } from '../store/use-session'
import type { Caret, EditorCursor } from '../store/use-workbench'
import { useWorkbench } from '../store/use-workbench'
import type { TextRange } from '../store/session/workbench-tab'
import { documentOf, type EditorDocument } from './editor-documents'
import { bindEditorKeys } from './editor-keys'
import { editorLineHeight } from './editor-line-height'
import { KETREL_THEME_ID } from './editor-theme'
import { takeOver } from './hand-over'
import { rememberFocusedEditor } from './last-focused-editor'
import { markStatements } from './mark-statements'
import { monaco } from './monaco'
import { keepCaretsOnReplaceAll } from './note-carets'
import { replaceText } from './replace-text'
import { createTextReporter, type TextReporter } from './text-reporter'
import { sqlLanguageId } from './sql-language'
import { useEditorFocus } from './use-editor-focus'
import './editor.css'

export interface MonacoSqlEditorProps {
  value: string
  onChange?: (text: string) => void
  /** The tab that the text belongs to. Undo steps, caret and scroll position are then kept while it is hidden. */
  tabId?: string
  engine?: string | undefined // of the open connection, unless given
  languageId?: string // in place of the engine's SQL
  fontSize?: number // of the settings, unless given
  readOnly?: boolean
  runningRange?: TextRange | null
  errorRange?: TextRange | null
  errorMessage?: string | null
  hideOverviewRuler?: boolean
  /** Shows the text as a document to read: long lines wrap, nothing folds, and the caret's line is not marked. */
  isDocument?: boolean
  /** For texts that may be one line of a megabyte. With the browser's edit context, each key takes up to a second there. */
  hasLongLines?: boolean
  /** Marks what the migration linter finds. */
  checksMigration?: boolean
  ariaLabel?: string
  placeholder?: string
  onRun?: () => void
  onRunAll?: () => void
  onFormat?: () => void
  onAskAi?: () => void
  onCaret?: (caret: Caret) => void
  onCursor?: (cursor: EditorCursor | null) => void // null when the editor loses the focus
  onContextMenu?: (at: { x: number; y: number }) => void
  /** A number that is raised to focus the editor. The editor may not be loaded yet. */
  focusNonce?: number
}

export type SqlEditor = monaco.editor.IStandaloneCodeEditor

const MOST_TOLD = 50

export function MonacoSqlEditor(props: MonacoSqlEditorProps) {
  const { value, tabId, readOnly = false, focusNonce = 0, hideOverviewRuler = false } = props
  const { isDocument = false } = props
  const { runningRange = null, errorRange = null, errorMessage, checksMigration } = props
  const box = useRef<HTMLDivElement>(null)
  const editorRef = useRef<SqlEditor | null>(null)
  const documentRef = useRef<EditorDocument | null>(null)
  const textRef = useRef(value) // what the owner and the editor last agreed on
  const toldRef = useRef<string[]>([]) // texts that were reported but have not come back as `value`
  const reporterRef = useRef<TextReporter | null>(null)
  const tellTextRef = useRef(props.onChange)

  const openEngine = useSession((session) => session.activeConfig?.engine)
  const settingsFontSize = useSession((session) => session.settings.editorFontSize)
  const wordWrap = useWorkbench((view) => view.wordWrap)
  const languageId = props.languageId ?? sqlLanguageId(props.engine ?? openEngine)
  const wrapsLines = wordWrap || isDocument ? 'on' : 'off'
  const options: monaco.editor.IEditorOptions & monaco.editor.IGlobalEditorOptions = {
    readOnly,
    fontSize: props.fontSize ?? settingsFontSize,
    lineHeight: editorLineHeight(props.fontSize ?? settingsFontSize),
    wordWrap: wrapsLines,
    wordWrapOverride1: wrapsLines, // or long lines would wrap for screen readers, whatever the user chose
    folding: !isDocument,
    ...(isDocument && { lineDecorationsWidth: 21 }), // the room that folding marks keep elsewhere
    editContext: !props.hasLongLines,
    renderLineHighlight: isDocument ? 'none' : 'line',
    overviewRulerLanes: hideOverviewRuler ? 0 : 2,
    ariaLabel: props.ariaLabel ?? 'SQL editor',
    placeholder: props.placeholder ?? '',
  }

  const tellCaret = useEffectEvent((editor: SqlEditor) => {
    const caret = caretOf(editor)
    if (!caret) return
    props.onCaret?.(caret)
    if (editor.hasTextFocus()) props.onCursor?.(cursorOf(editor, caret))
  })
  const tellBlur = useEffectEvent(() => props.onCursor?.(null))
  const openMenu = useEffectEvent((event: monaco.editor.IEditorMouseEvent) => {
    if (!props.onContextMenu) return
    event.event.preventDefault()
    const { position } = event.target
    // The menu is about the place of the click, unless that is within the selection.
    if (position && !editorRef.current?.getSelection()?.containsPosition(position)) {
      editorRef.current?.setPosition(position)
    }
    props.onContextMenu({
      x: event.event.browserEvent.clientX,
      y: event.event.browserEvent.clientY,
    })
  })
  const actions = useEffectEvent(() => props)
  const firstOptions = useEffectEvent(() => options)

  // These run before the browser hands out another key, or what is typed meanwhile would be lost.
  useLayoutEffect(() => {
    const remeasure = () => monaco.editor.remeasureFonts()
    remeasure() // the font may have been changed since the last editor
    const editor = monaco.editor.create(box.current!, {
      ...fixedOptions,
      ...firstOptions(),
      model: null,
      theme: KETREL_THEME_ID,
    })
    editorRef.current = editor
    const reporter = createTextReporter(editor, (text) => {
      if (text === textRef.current) return
      textRef.current = text
      toldRef.current = [...toldRef.current.slice(-MOST_TOLD), text]
      tellTextRef.current?.(text)
      tellCaret(editor)
    })
    reporterRef.current = reporter
    // The owner also has to render before one of its own actions runs: on a busy machine that would otherwise save
    // the text without its last letters.
    function tellAll() {
      reporter.flush()
      if (toldRef.current.length > 0) flushSync(() => tellTextRef.current?.(textRef.current))
    }
    bindEditorKeys(editor, { actions, tellAll })
    keepCaretsOnReplaceAll(editor)
    editor.onDidChangeModelContent(() => {
      reporter.noteChange()
      tellCaret(editor)
    })
    editor.onDidChangeCursorSelection(() => tellCaret(editor))
    editor.onDidFocusEditorText(() => {
      rememberFocusedEditor(editor)
      tellCaret(editor)
    })
    editor.onDidBlurEditorText(() => {
      reporter.flush()
      tellBlur()
    })
    editor.onContextMenu((event) => openMenu(event))
    document.fonts.addEventListener('loadingdone', remeasure)
    return () => {
      leaveText()
      document.fonts.removeEventListener('loadingdone', remeasure)
      reporter.dispose()
      editorRef.current = null
      editor.dispose()
    }
  }, [])

  /**
   * Reports the last changes and keeps the scroll position, before another text is shown or the editor
   * closes.
   */
  function leaveText() {
    const editor = editorRef.current
    if (!editor?.getModel() || !documentRef.current) return
    reporterRef.current?.flush()
    documentRef.current.viewState = editor.saveViewState()
  }

  const openText = useEffectEvent(() => {
    const shown: EditorDocument = tabId
      ? documentOf(tabId, value, languageId)
      : { model: monaco.editor.createModel(value, languageId), viewState: null }
    documentRef.current = shown
    return shown
  })

  useLayoutEffect(() => {
    const editor = editorRef.current!
    const shown = openText()
    textRef.current = shown.model.getValue()
    toldRef.current = []
    editor.setModel(shown.model)
    if (shown.viewState) editor.restoreViewState(shown.viewState)
    else editor.handleInitialized?.() // or its lines are drawn twice, first without colours
    const left = takeOver(tabId)
    if (left) {
      const [start, end] = [left.start, left.end].map((at) => shown.model.getPositionAt(at))
      editor.setSelection(monaco.Range.fromPositions(start!, end))
      editor.focus()
    }
    tellCaret(editor)
    return () => {
      leaveText()
      if (tabId === undefined) shown.model.dispose()
    }
  }, [tabId])

  useEditorFocus({ box, tabId, focusNonce }, () => editorRef.current?.focus())

  useEffect(() => {
    tellTextRef.current = props.onChange
  })

  // The text was changed elsewhere: formatted, filled in by the assistant, or inserted from the history.
  useEffect(() => {
    const heard = toldRef.current.lastIndexOf(value)
    toldRef.current = toldRef.current.slice(heard + 1)
    // An owner that renders more slowly than the user types hands back texts that are already outdated.
    if (value === textRef.current || heard >= 0) return
    // Changes that were typed but not reported yet win over the text from outside.
    if (reporterRef.current?.flush()) return
    textRef.current = value
    replaceText(editorRef.current!, value)
    // Reports the text back: the editor may have changed its line ends, and both sides must count the same
    // offsets.
    reporterRef.current?.noteChange()
    reporterRef.current?.flush()
  }, [value, tabId])

  useEffect(() => {
    monaco.editor.setModelLanguage(documentRef.current!.model, languageId)
  }, [languageId, tabId])

  const optionsKey = JSON.stringify(options)
  useEffect(() => {
    editorRef.current!.updateOptions(JSON.parse(optionsKey) as monaco.editor.IEditorOptions)
  }, [optionsKey])

  useEffect(
    () => markStatements(editorRef.current!, { runningRange, errorRange, errorMessage }),
    [runningRange, errorRange, errorMessage, tabId],
  )

  useEffect(
    () => (checksMigration ? markFindings(editorRef.current!) : undefined),
    [checksMigration],
  )

  return <div ref={box} className="h-full min-h-0 w-full" />
}

const fixedOptions: monaco.editor.IStandaloneEditorConstructionOptions = {
  accessibilitySupport: 'on', // a screen reader cannot be detected, and finds an empty field otherwise
  automaticLayout: true,
  fontFamily: 'var(--font-mono)',
  fontLigatures: false,
  lineNumbersMinChars: 4,
  lineDecorationsWidth: 5,
  glyphMargin: false,
  showFoldingControls: 'mouseover',
  minimap: { enabled: false },
  padding: { top: 8, bottom: 8 },
  scrollBeyondLastLine: false,
  renderLineHighlightOnlyWhenFocus: true,
  renderWhitespace: 'selection',
  occurrencesHighlight: 'singleFile',
  guides: { indentation: false, bracketPairs: false },
  // Only under this flat name does the option reach the texts, which would otherwise colour their brackets at
  // each key.
  // eslint-disable-next-line no-restricted-syntax -- the editor's types do not know this name
  ...{ 'bracketPairColorization.enabled': false },
  matchBrackets: 'always',
  hideCursorInOverviewRuler: true,
  overviewRulerBorder: false,
  scrollbar: { verticalScrollbarSize: 10, horizontalScrollbarSize: 10, useShadows: false },
  smoothScrolling: false,
  cursorBlinking: 'blink',
  contextmenu: false, // ours has the looks of all menus
  fixedOverflowWidgets: true,
  tabSize: 2,
  insertSpaces: true,
  detectIndentation: true,
  wrappingIndent: 'same',
  quickSuggestions: { other: true, comments: false, strings: false },
  quickSuggestionsDelay: 0,
  suggestOnTriggerCharacters: true,
  acceptSuggestionOnCommitCharacter: false,
  acceptSuggestionOnEnter: 'smart', // a word that is already complete gets its new line
  wordBasedSuggestions: 'off',
  tabCompletion: 'off',
  snippetSuggestions: 'inline',
  suggest: { showStatusBar: false, preview: false, snippetsPreventQuickSuggestions: false },
  unicodeHighlight: { ambiguousCharacters: false, invisibleCharacters: true },
  dropIntoEditor: { enabled: false },
  stickyScroll: { enabled: false },
  find: { addExtraSpaceOnTop: false },
  hover: { above: false }, // over the first lines, it would hide the tabs
}

function caretOf(editor: SqlEditor): Caret | undefined {
  const model = editor.getModel()
  const selection = editor.getSelection()
  if (!model || !selection) return undefined
  return {
    cursorOffset: model.getOffsetAt(selection.getPosition()),
    selectionStart: model.getOffsetAt(selection.getStartPosition()),
    selectionEnd: model.getOffsetAt(selection.getEndPosition()),
    bufferLength: model.getValueLength(),
  }
}

function cursorOf(editor: SqlEditor, caret: Caret): EditorCursor {
  const { lineNumber, column } = editor.getPosition()!
  return {
    line: lineNumber,
    column,
    offset: caret.cursorOffset,
    selectionLength: caret.selectionEnd - caret.selectionStart,
  }
}
