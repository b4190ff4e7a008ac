/*
 * Lets the user write a message and attach images by pasting, dropping or choosing files. The text
 * and the finished images belong to the caller and come back as props, while images in preparation
 * and their notices belong to useAttachments. Those sources together decide whether the message
 * can be sent, and both Enter and the send button obey that one answer. Below the box a line tells
 * what will leave with the message.
 */
import { Database, ImagePlus } from 'lucide-react'
import {
  useRef,
  useState,
  type ClipboardEvent,
  type KeyboardEvent,
  type SetStateAction,
} from 'react'
import type { AttachedImage } from '../../store/session/attached-image'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { Notice } from '../../ui/notice'
import { useBlindModel } from '../models/current-model'
import { ComposerControls } from './composer-controls'
import { ImageTray } from './image-tray'
import { shortSends } from './short-sends'
import { imageFilesOf, useAttachments } from './use-attachments'
import { useFileDrop } from './use-file-drop'

export interface AiComposerProps {
  draft: string
  onDraft: (draft: string) => void
  onSubmit: () => void
  onStop: () => void
  pending: boolean // an answer is being written
  enabled: boolean // a provider is set up
  placeholder: string
  agent: boolean // the assistant may propose actions
  sends: string // what leaves with the next message
  context: string // what the user is looking at
  images: readonly AttachedImage[]
  /**
   * Also takes a function of the current list, so images that finish at different times can be
   * added without overwriting each other.
   */
  onImages: (images: SetStateAction<readonly AttachedImage[]>) => void
}

/** The box in which the next message is written, with its attachments and options. */
export function AiComposer({
  draft,
  onDraft,
  onSubmit,
  enabled,
  placeholder,
  images,
  onImages,
  ...host
}: AiComposerProps) {
  // Pasted, dropped and chosen files all go through this one hook, so the same limits and notices
  // apply to them.
  const attachments = useAttachments(images, onImages)
  // Dropping is off until a provider is set up, like the textarea. The overlay shown during a drag
  // ignores the pointer, so the drag events keep reaching the box below it.
  const { isOver, handlers: dropHandlers } = useFileDrop(enabled, attachments.attach)
  // Held here and not in the controls, because the notice about a model that can't read images
  // opens the same picker.
  const [isPickerOpen, setPickerOpen] = useState(false)
  // Serves as both test and text: it is the name of the current model if that can't read images,
  // and falsy otherwise.
  const blindModel = useBlindModel()
  const box = useRef<HTMLTextAreaElement>(null)
  const hasImages = images.length > 0
  // An image still in preparation holds the message back, as it would otherwise leave without it.
  // With the draft "hi" and one image preparing, Enter does nothing until the image is done.
  const isReady = !(hasImages && blindModel) && attachments.preparing.length === 0
  // A pending answer is not considered here, so the caller has to turn such a message away itself.
  const canSend = enabled && isReady && (draft.trim() !== '' || hasImages)

  function send(): void {
    // The notices are about attachments to this message, so they go with it.
    attachments.dismissAll()
    onSubmit()
  }

  function sendWithEnter(event: KeyboardEvent): void {
    // Shift+Enter stays a line break. During composition, as in Japanese input, Enter confirms the
    // word and must not send it.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    // Comes before the check, so Enter adds no line break even when the message can't be sent yet.
    event.preventDefault()
    if (canSend) send()
  }

  function attachPasted(event: ClipboardEvent): void {
    const files = imageFilesOf(event.clipboardData)
    // Without images the browser pastes as usual.
    if (files.length === 0) return
    // Some programs copy text together with a picture of it. The text is then still pasted and the
    // picture attached, so the browser's own paste is stopped just when there is no text.
    if (!event.clipboardData.getData('text/plain')) event.preventDefault()
    attachments.attach(files)
  }

  return (
    <div className="flex shrink-0 flex-col gap-1 p-2">
      <div
        {...dropHandlers}
        className={cn(
          'relative flex flex-col rounded-md bg-field inset-ring inset-ring-line-strong',
          'has-[textarea:focus-visible]:shadow-focus has-[textarea:focus-visible]:inset-ring-transparent',
        )}
      >
        <div className="shrink-0 low:max-h-34 low:overflow-y-auto">
          <ImageTray
            images={images}
            preparing={attachments.preparing}
            onRemove={(id) => {
              // Filters the list as it is at that moment, since another image may have arrived
              // after this render. The focus then moves to the box, because the button that had it
              // disappears with the image.
              onImages((attached) => attached.filter((image) => image.id !== id))
              box.current?.focus()
            }}
          />
          <div className="flex flex-col gap-1 px-2 pt-2 empty:hidden">
            {attachments.notices.map(({ id, text }) => (
              <Notice key={id} tone="warning" onDismiss={() => attachments.dismiss(id)}>
                {text}
              </Notice>
            ))}
            {hasImages && blindModel && (
              <Notice tone="warning">
                {blindModel} can&apos;t read images.
                <span className="mt-1 flex flex-wrap gap-1">
                  <Button type="button" size="xs" onClick={() => setPickerOpen(true)}>
                    Switch model
                  </Button>
                  <Button type="button" size="xs" variant="ghost" onClick={() => onImages([])}>
                    Remove images
                  </Button>
                </span>
              </Notice>
            )}
          </div>
        </div>
        <textarea
          ref={box}
          data-typing="" // whatever else in the panel loses the focus
          rows={2}
          aria-label="Message the assistant"
          value={draft}
          placeholder={placeholder}
          disabled={!enabled}
          onChange={(event) => onDraft(event.target.value)}
          onKeyDown={sendWithEnter}
          onPaste={attachPasted}
          className="field-sizing-content max-h-42 min-h-13 resize-none px-2.5 py-2 outline-none placeholder:text-fg-3 disabled:cursor-not-allowed disabled:opacity-40"
        />
        <ComposerControls
          picker={{ isOpen: isPickerOpen, onOpenChange: setPickerOpen, hasImages }}
          hasViews={host.agent}
          canAttach={enabled}
          isFull={attachments.slots <= 0}
          onAttach={() => void attachments.choose()}
          isAnswering={host.pending}
          canSend={canSend}
          onSend={send}
          onStop={() => {
            host.onStop()
            box.current?.focus() // the button goes away
          }}
        />
        {isOver && (
          <div className="pointer-events-none absolute inset-0 flex items-center justify-center gap-1.5 rounded-md bg-raised inset-ring inset-ring-accent">
            <ImagePlus /> Drop images to attach
          </div>
        )}
      </div>
      <SentLine sends={host.sends} context={host.context} />
    </div>
  )
}

/** What leaves with the next message, so that it surprises nobody. */
function SentLine({ sends, context }: { sends: string; context: string }) {
  // The short form is hidden from screen readers, which get the full list from the last span
  // instead. The title gives the same list to the mouse.
  return (
    <div
      title={`Sent with the next message: ${sends}`}
      className="flex items-center gap-1.5 px-1 text-11 text-fg-2"
    >
      <Database className="size-3" />
      <span className="min-w-0 flex-1 truncate">{context}</span>
      <span aria-hidden className="max-w-2/3 truncate">
        {shortSends(sends)}
      </span>
      <span className="sr-only">Sent: {sends}</span>
    </div>
  )
}
