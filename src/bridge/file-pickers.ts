// The page's file pickers. The browser's own end at once in an app window, so these ask the shell, whose
// dialogs know the user's folders. What they give has the shape of the browser's file handles.

import type { PickedFile, PickerRequests } from '../shared/bridge/page-hooks'
import type { FileFilter } from '../shared/shell/questions'
import type { BridgeTransport } from './make-ketrel-api'

interface PickerOptions {
  readonly types?: readonly { description?: string; accept: Record<string, string | string[]> }[]
  readonly multiple?: boolean
  readonly suggestedName?: string
}

export function filePickers(application: Pick<BridgeTransport, 'call'>) {
  const ask = <Channel extends keyof PickerRequests>(
    channel: Channel,
    ...args: Parameters<PickerRequests[Channel]>
  ) => application.call(channel, args) as ReturnType<PickerRequests[Channel]>

  const handleOf = ({ id, name }: PickedFile) => ({
    kind: 'file' as const,
    name,
    async getFile(): Promise<File> {
      const { bytes, changedAt } = await ask('shell:readPicked', id)
      return new File([new Uint8Array(bytes)], name, { lastModified: changedAt })
    },
    /** Nothing reaches the file before it is closed. */
    async createWritable() {
      let parts: BlobPart[] = []
      return {
        async write(part: BlobPart): Promise<void> {
          parts.push(part)
        },
        async close(): Promise<void> {
          const bytes = await new Blob(parts).arrayBuffer()
          await ask('shell:writePicked', id, new Uint8Array(bytes))
        },
        async abort(): Promise<void> {
          parts = []
        },
      }
    },
  })

  return {
    /** For a file that the application named to the page. */
    openPickedFile: handleOf,
    async showOpenFilePicker({ multiple = false, types }: PickerOptions = {}) {
      const files = await ask('shell:pickFiles', { several: multiple, filters: filtersOf(types) })
      if (files.length === 0) throw dismissed()
      return files.map(handleOf)
    },
    async showSaveFilePicker({ suggestedName = '', types }: PickerOptions = {}) {
      const file = await ask('shell:pickPlace', { suggestedName, filters: filtersOf(types) })
      if (!file) throw dismissed()
      return handleOf(file)
    },
  }
}

function filtersOf(types: PickerOptions['types'] = []): FileFilter[] {
  return types.map(({ description = 'Files', accept }) => ({
    name: description,
    extensions: Object.values(accept)
      .flat()
      .map((extension) => extension.replace(/^\./, '')),
  }))
}

function dismissed(): DOMException {
  return new DOMException('The user chose no file.', 'AbortError')
}
