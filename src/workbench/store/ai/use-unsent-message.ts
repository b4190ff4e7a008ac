// What the user has written to the assistant and not sent yet. It waits here while they look something up in
// another panel or on another screen.

import type { SetStateAction } from 'react'
import { create } from 'zustand'
import type { AttachedImage } from '../session/attached-image'

export interface UnsentMessage {
  readonly draft: string
  readonly images: readonly AttachedImage[]
}

export const useUnsentMessage = create<UnsentMessage>(() => ({ draft: '', images: [] }))

export function setDraft(draft: string): void {
  useUnsentMessage.setState({ draft })
}

export function setImages(change: SetStateAction<readonly AttachedImage[]>): void {
  useUnsentMessage.setState(({ images }) => ({
    images: typeof change === 'function' ? change(images) : change,
  }))
}
