import { useEffect, useMemo, useState } from 'react'
import { NOTHING_FOUND, replaceTexts, type FindOptions, type Replacements } from './replace-texts'
import { askWorker } from '../../base/ask-worker'
import ReplaceWorker from './replace-worker?worker'

const TOO_SLOW = 'This expression takes too long to search with. Make it simpler.'

/** Finds and replaces in the texts. Returns undefined while the search is running. */
export function useReplacements(
  texts: readonly (string | null | undefined)[] | undefined,
  options: FindOptions,
): Replacements | undefined {
  const question = useMemo(() => ({ texts, options }), [texts, options])
  const [found, setFound] = useState<{ question: object; result: Replacements }>()
  // A plain text is found at once. An expression is searched for in a worker, which can be stopped.
  const isQuick = !options.regex || options.find === ''
  const quick = useMemo(
    () => (isQuick && texts ? replaceTexts(texts, options) : undefined),
    [isQuick, texts, options],
  )
  useEffect(() => {
    if (isQuick || !question.texts) return
    return askWorker<Replacements>(new ReplaceWorker(), question, (answer) =>
      setFound({ question, result: answer ?? { ...NOTHING_FOUND, error: TOO_SLOW } }),
    )
  }, [isQuick, question])
  return isQuick ? quick : found?.question === question ? found.result : undefined
}
