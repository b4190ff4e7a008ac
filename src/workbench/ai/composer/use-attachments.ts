// The files that are being made into images for the next message, and what was refused of them.

import { useState, type SetStateAction } from 'react'
import { AI_MAX_IMAGES_PER_MESSAGE } from '../../../shared/ai/images'
import { errorText } from '../../../shared/errors/error-text'
import type { AttachedImage } from '../../store/session/attached-image'
import { pickImages } from './pick-images'
import { isAcceptedImageType, prepareImage } from './prepare-image'

interface Line {
  readonly id: number
  readonly text: string
}

/**
 * `attach` and `choose` report refusals through `notices` and do not throw them to the caller; a
 * notice stays until it is dismissed.
 */
export interface Attachments {
  readonly preparing: readonly Line[] // the names of the files
  readonly notices: readonly Line[]
  /**
   * Files still in preparation count as taken, so the number falls as soon as a file is accepted
   * and rises again if that file fails.
   */
  readonly slots: number // how many more fit
  attach(files: readonly File[]): void
  choose(): Promise<void>
  dismiss(id: number): void
  dismissAll(): void
}

const WRONG_TYPE = 'Only png, jpeg, webp and gif images can be attached.'
const TOO_MANY = `Up to ${AI_MAX_IMAGES_PER_MESSAGE} images per message. The rest were skipped.`

/**
 * Shared by all uses of the hook, so an id is never given twice while the page lives. Lines are
 * removed by id because two files may have the same name.
 */
let madeLines = 0

export function useAttachments(
  images: readonly AttachedImage[],
  onImages: (images: SetStateAction<readonly AttachedImage[]>) => void,
): Attachments {
  const [preparing, setPreparing] = useState<readonly Line[]>([])
  const [notices, setNotices] = useState<readonly Line[]>([])
  const slots = AI_MAX_IMAGES_PER_MESSAGE - images.length - preparing.length
  // Appends to the lines as they are at the time of the update. A notice may come after an await,
  // when the `notices` of this render are out of date.
  const notify = (text: string) => setNotices((lines) => [...lines, newLine(text)])

  // Turns a failure into a notice that names the file, which is why `attach` can start it without
  // waiting for it.
  async function prepare(file: File): Promise<void> {
    const line = newLine(file.name || 'Pasted image')
    setPreparing((lines) => [...lines, line])
    try {
      const image = await prepareImage(file)
      // The limit is applied again here: `slots` belongs to one render, so two calls of `attach`
      // before the next render could both claim the same places.
      onImages((attached) => [...attached, image].slice(0, AI_MAX_IMAGES_PER_MESSAGE))
    } catch (error) {
      notify(`${line.text}: ${errorText(error)}`)
    }
    // Reached after success and after failure, so a refused file gives its slot back.
    setPreparing((lines) => without(lines, line.id))
  }

  // With 2 slots and four files, one of them a PDF, three are accepted and the first two are
  // prepared. Both notices appear, one for the type and one for the number.
  function attach(files: readonly File[]): void {
    const accepted = files.filter(({ type }) => isAcceptedImageType(type))
    if (accepted.length < files.length) notify(WRONG_TYPE)
    // A negative end would make `slice` count from the back: with -1 it would take all files but
    // the last.
    const taken = accepted.slice(0, Math.max(0, slots))
    if (taken.length < accepted.length) notify(TOO_MANY)
    for (const file of taken) void prepare(file)
  }

  return {
    preparing,
    notices,
    slots,
    attach,
    async choose() {
      try {
        attach(await pickImages(slots + 1)) // one more than fits says that there were too many
      } catch (error) {
        notify(errorText(error))
      }
    },
    dismiss: (id) => setNotices((lines) => without(lines, id)),
    dismissAll: () => setNotices([]),
  }
}

/** Returns the images of a paste or a drop. A pasted screenshot is an item without a file of its own. */
export function imageFilesOf(transfer: DataTransfer): File[] {
  // Wider than the types that can be attached, so that `attach` gets to see an image of another
  // type and can say why it is refused.
  const isImage = ({ type }: { type: string }) => type.startsWith('image/')
  const files = [...transfer.files].filter(isImage)
  if (files.length > 0) return files
  // Looked at only when there are no image files, so that an image present in both lists is not
  // returned twice. `getAsFile` may return null, which the empty array below turns into no entry.
  const items = [...transfer.items].filter((item) => item.kind === 'file' && isImage(item))
  return items.flatMap((item) => item.getAsFile() ?? [])
}

function newLine(text: string): Line {
  return { id: madeLines++, text }
}

function without(lines: readonly Line[], id: number): readonly Line[] {
  return lines.filter((line) => line.id !== id)
}
