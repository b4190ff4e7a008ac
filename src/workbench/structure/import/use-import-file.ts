// The file that the user picked for an import, how it is read, and what its beginning holds when it is read
// that way.

import { useEffect, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import type {
  ImportCsvOptions,
  ImportFormat,
  ImportPickResult,
  ImportPreviewRequest,
  ImportPreviewResult,
} from '../../../shared/imports/import-job'
import { ipc } from '../../base/ipc'

/** What the user has changed themselves; the preview finds the rest. */
type CsvChoices = Partial<ImportCsvOptions>

interface Answer {
  readonly request: ImportPreviewRequest
  readonly preview?: ImportPreviewResult
  readonly problem?: string
}

export function useImportFile(initial: ImportPickResult | undefined) {
  const [file, setFile] = useState(initial)
  const [format, setFormat] = useState<ImportFormat>(initial?.format ?? 'csv')
  const [csv, setCsv] = useState<CsvChoices>({})
  const [request, setRequest] = useState(() => initial && requestFor(initial.path, format, csv))
  const [answer, setAnswer] = useState<Answer>()

  useEffect(() => {
    if (!request) return
    let isWanted = true
    ipc.dataImport.preview(request).then(
      (preview) => isWanted && setAnswer({ request, preview }),
      (error: unknown) => isWanted && setAnswer({ request, problem: errorText(error) }),
    )
    return () => {
      isWanted = false
    }
  }, [request])

  function read(path: string | undefined, format: ImportFormat, csv: CsvChoices): void {
    setFormat(format)
    setCsv(csv)
    if (path !== undefined) setRequest(requestFor(path, format, csv))
  }

  const isOfThisFile = answer?.request.path === request?.path
  return {
    file,
    format,
    csv,
    /** The preview of this file. While the file is read with other options, the last preview stays. */
    preview: isOfThisFile ? answer?.preview : undefined,
    isRead: answer !== undefined && answer.request === request,
    problem: answer?.request === request ? answer?.problem : undefined,
    choose(chosen: ImportPickResult) {
      setFile(chosen)
      setAnswer(undefined) // the same file may hold something else by now
      read(chosen.path, chosen.format ?? format, {})
    },
    changeFormat: (format: ImportFormat) => read(file?.path, format, csv),
    changeCsv: (change: CsvChoices) => read(file?.path, format, { ...csv, ...change }),
  }
}

function requestFor(path: string, format: ImportFormat, csv: CsvChoices): ImportPreviewRequest {
  const isCsv = format === 'csv' || format === 'tsv'
  return { path, format, ...(isCsv && { csv }) }
}
