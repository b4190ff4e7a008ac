/*
 * Posts 'started' before the search occupies the worker's thread, then posts the replacements or
 * the error they carry.
 */
import { replaceTexts, type FindOptions } from './replace-texts'

export interface ReplaceRequest {
  readonly texts: readonly (string | null | undefined)[]
  readonly options: FindOptions
}

addEventListener('message', ({ data }: MessageEvent<ReplaceRequest>) => {
  postMessage('started')
  postMessage(replaceTexts(data.texts, data.options))
})
