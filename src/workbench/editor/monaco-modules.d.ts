// The part of the editor's library that writes the text for screen readers has no types of its own.
declare module 'monaco-editor/editor/browser/controller/editContext/native/screenReaderContentSimple.js' {
  export class SimpleScreenReaderContent {
    _ignoreSelectionChangeTime: number
    _setIgnoreSelectionChangeTime(): void
  }
}
