import { useCallback } from 'react'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useTextMasking } from '../../store/presentation/use-text-masking'
import { maskReply } from './mask-reply'

/** What the window shows of a reply, in the output and in the details beside it. */
export function useShownReply(): (command: string, reply: string) => string {
  const presenting = usePresenting()
  const mask = useTextMasking()
  return useCallback(
    (command, reply) => (presenting ? maskReply(command, reply, mask) : reply),
    [presenting, mask],
  )
}
