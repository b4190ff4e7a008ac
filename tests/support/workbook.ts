// An Excel workbook as far as its list of sheets goes: a zip archive with that one part in it.

import { deflateRawSync } from 'node:zlib'

export interface WorkbookOptions {
  readonly part?: string
  readonly stored?: boolean // not compressed
  readonly method?: number
  readonly size?: number // as the archive states it
  readonly comment?: string
}

/** `sheets` are the sheet elements of the workbook, as XML. */
export function workbook(sheets: string, options: WorkbookOptions = {}): Buffer {
  const { part = 'xl/workbook.xml', stored = false, comment = '' } = options
  const xml = Buffer.from(`<workbook><sheets>${sheets}</sheets></workbook>`)
  const data = stored ? xml : deflateRawSync(xml)
  const { size = xml.length, method = stored ? 0 : 8 } = options
  const name = Buffer.from(part)

  const local = Buffer.alloc(30)
  local.write('PK\x03\x04', 'latin1')
  local.writeUInt16LE(name.length, 26)

  const entry = Buffer.alloc(46)
  entry.write('PK\x01\x02', 'latin1')
  entry.writeUInt16LE(method, 10)
  entry.writeUInt32LE(data.length, 20)
  entry.writeUInt32LE(size, 24)
  entry.writeUInt16LE(name.length, 28)

  const end = Buffer.alloc(22)
  end.write('PK\x05\x06', 'latin1')
  end.writeUInt16LE(1, 10)
  end.writeUInt32LE(entry.length + name.length, 12)
  end.writeUInt32LE(local.length + name.length + data.length, 16)
  end.writeUInt16LE(comment.length, 20)
  return Buffer.concat([local, name, data, entry, name, end, Buffer.from(comment)])
}
