// Stands between a client and a PostgreSQL server, and makes a row whose only cell says "too long" one of
// 540 MB. The server itself would need three times as much memory for it, and on a busy machine a minute.
import { once } from 'node:events'
import { connect, createServer, type AddressInfo } from 'node:net'
import { pipeline } from 'node:stream'

const MEGABYTE = Buffer.alloc(1e6, 'x')
const MEGABYTES = 540
const MARK = 'too long'
const MARKED_ROW = Buffer.concat([rowHeader(MARK.length), Buffer.from(MARK)])

export async function startLongRowRelay(server: { host: string; port: number }) {
  const listener = createServer((near) => {
    const far = connect(server.port, server.host)
    pipeline(near, far, lengthenRow, near, () => {})
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return {
    address: { host: '127.0.0.1', port: (listener.address() as AddressInfo).port },
    stop: () => void listener.close(),
  }
}

/** A short result comes in one chunk. */
async function* lengthenRow(chunks: AsyncIterable<Buffer>) {
  for await (const chunk of chunks) {
    const at = chunk.indexOf(MARKED_ROW)
    if (at < 0) {
      yield chunk
      continue
    }
    yield chunk.subarray(0, at)
    yield rowHeader(MEGABYTES * MEGABYTE.length)
    for (let sent = 0; sent < MEGABYTES; sent++) yield MEGABYTE
    yield chunk.subarray(at + MARKED_ROW.length)
  }
}

function rowHeader(cellBytes: number): Buffer {
  const header = Buffer.alloc(11, 'D')
  header.writeUInt32BE(10 + cellBytes, 1)
  header.writeUInt16BE(1, 5) // cells
  header.writeUInt32BE(cellBytes, 7)
  return header
}
