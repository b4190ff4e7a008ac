/** What each body of the typed editor works on: the value as text, or null for NULL. */
export interface EditorBodyProps {
  readonly draft: string | null
  readonly onDraft: (draft: string | null) => void
}
