/*
 * Edits a binary value as hexadecimal or base64 text. The draft keeps the stored form in both
 * views, while the field has its own text, so half-typed input is not rewritten under the cursor.
 * On each change the view's reader tries the text: bytes go to the draft, and anything else only
 * reports an error.
 */
import { useState } from 'react'
import { Hint } from '../../ui/hint'
import { Segmented } from '../../ui/segmented'
import { TextArea } from '../../ui/text-area'
import {
  base64ToBytes,
  bytesToBase64,
  bytesToByteaText,
  BYTEA_EDIT_MAX_BYTES,
  byteaSize,
  byteaToBytes,
  formatByteSize,
  formatHexView,
  parseHexInput,
} from './binary-text'
import type { EditorBodyProps } from './editor-body'

export const NOT_HEX = 'Not valid hex (pairs of 0-9 a-f).'
const SHOWN_BYTES = 512

type View = 'hex' | 'base64'

/**
 * Within a view, `read` has to accept what `write` gives, including the blanks and line breaks of
 * the hexadecimal lines.
 */
const views = {
  hex: {
    label: 'Hex bytes',
    write: formatHexView,
    read: parseHexInput,
    refusal: NOT_HEX,
  },
  base64: {
    label: 'Base64 bytes',
    write: bytesToBase64,
    read: base64ToBytes,
    refusal: 'Not valid base64.',
  },
}

interface ByteaBodyProps extends EditorBodyProps {
  readonly typed: string | undefined // the character that opened the editor
  readonly isReadOnly: boolean
  readonly onError: (error: string | undefined) => void
}

export function ByteaBody({ draft, onDraft, typed, isReadOnly, onError }: ByteaBodyProps) {
  const [view, setView] = useState<View>('hex')
  // Runs once, so later changes of the draft do not reach the field by themselves.
  const [text, setText] = useState(() => typed ?? textOf(draft, 'hex', isReadOnly))
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center justify-between">
        <Segmented
          size="sm"
          ariaLabel="Written as"
          options={[
            { value: 'hex', label: 'Hex' },
            { value: 'base64', label: 'Base64' },
          ]}
          value={view}
          onChange={(chosen) => {
            setView(chosen)
            // The new text comes from the draft, so unreadable input is dropped along with its
            // error. After dead and then deadb, base64 shows 3q0=, the last two whole bytes.
            setText(textOf(draft, chosen, isReadOnly))
            onError(undefined)
          }}
        />
        <span className="text-12 text-fg-2 tabular-nums">
          {formatByteSize(byteaSize(draft ?? '\\x') ?? 0)}
        </span>
      </div>
      <TextArea
        data-first-focus
        aria-label={views[view].label}
        rows={8}
        readOnly={isReadOnly}
        value={text}
        onChange={({ target }) => {
          setText(target.value)
          const bytes = views[view].read(target.value)
          onError(bytes ? undefined : views[view].refusal)
          // An emptied field reads as zero bytes, and an empty array is truthy, so the draft
          // becomes \x and not NULL.
          if (bytes) onDraft(bytesToByteaText(bytes))
        }}
        className="resize-y"
      />
      {isReadOnly && (
        <Hint>
          Read-only: values over {formatByteSize(BYTEA_EDIT_MAX_BYTES)} are not editable here
          (showing the first {SHOWN_BYTES} bytes).
        </Hint>
      )}
    </div>
  )
}

/** Writes the bytes in the chosen view. A read-only value may have millions, so only its beginning is converted. */
function textOf(draft: string | null, view: View, isReadOnly: boolean): string {
  // Two characters of prefix and 512 pairs make 1026, so the cut never splits a pair.
  const shown = isReadOnly ? draft?.slice(0, 2 + SHOWN_BYTES * 2) : draft
  const bytes = byteaToBytes(shown ?? '\\x')
  return bytes ? views[view].write(bytes) : ''
}
