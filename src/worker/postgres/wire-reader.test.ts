/*
 * Sends one stream of rows and other messages through `WireReader` in chunks of every size, from
 * single bytes to the whole at once, and expects the same result each time. The helpers at the end
 * build the messages byte by byte.
 */
import { expect, test } from 'vitest'
import { WireReader, type WireRow } from './wire-reader'

/**
 * Low enough that the row of 400 letters, 411 bytes with its lengths, is too long, while the
 * others fit.
 */
const LONGEST_ROW = 400

test('rows and other messages keep their content and order, wherever the network cuts them', () => {
  const rows = [['1', null, '', 'é 😀', 'plain'], [], ['x'.repeat(200), 'ü'], ['last']]
  // The notice's content looks like the header of a row, so a reader that searched for `D` would
  // fail.
  const [notice, ready] = [message('N', Buffer.from('D\0\0\0\x07')), message('Z', Buffer.from('I'))]
  const sent = Buffer.concat([
    ...rows.slice(0, 3).map(dataRow),
    notice,
    dataRow(['y'.repeat(LONGEST_ROW)]),
    message('s', Buffer.alloc(0)),
    dataRow(rows[3]!),
    ready,
  ])
  const others = [notice, message('s', Buffer.alloc(0)), ready].map((bytes) => bytes.toString())

  for (let chunkBytes = 1; chunkBytes <= sent.length; chunkBytes++) {
    const heard: (WireRow['fields'] | string)[] = []
    // Pieces of other messages are joined until a row comes between.
    const reader = new WireReader(
      ({ fields }) => heard.push(fields),
      (bytes) => heard.push(`${typeof heard.at(-1) === 'string' ? heard.pop() : ''}${bytes}`),
      LONGEST_ROW,
    )
    for (let at = 0; at < sent.length; at += chunkBytes) {
      reader.push(sent.subarray(at, at + chunkBytes))
    }
    expect(heard).toEqual([
      ...rows.slice(0, 3),
      others[0],
      undefined,
      others[1],
      rows[3],
      others[2],
    ])
  }
})

function dataRow(cells: (string | null)[]): Buffer {
  const content = cells.flatMap((cell) =>
    cell === null ? [int32(-1)] : [int32(Buffer.byteLength(cell)), Buffer.from(cell)],
  )
  // The count of cells has two bytes: the lower half of the big-endian number.
  return message('D', Buffer.concat([int32(cells.length).subarray(2), ...content]))
}

function message(kind: string, content: Buffer): Buffer {
  return Buffer.concat([Buffer.from(kind), int32(content.length + 4), content])
}

function int32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeInt32BE(value)
  return bytes
}
