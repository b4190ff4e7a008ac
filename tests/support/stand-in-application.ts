// The application's end of the bridge for tests: a real WebSocket server that records what the page says.

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketServer, type WebSocket } from 'ws'
import { decodeFrame, encodeFrame, type AppFrame, type Frame } from '../../src/shared/bridge/wire'

export type FrameReader = (frame: Frame, answer: (frame: AppFrame) => void) => void

export async function startStandInApplication(onFrame: FrameReader, page = '') {
  const frames: Frame[] = []
  const sockets: WebSocket[] = []
  const http = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end(page)
  })
  new WebSocketServer({ server: http }).on('connection', (socket) => {
    sockets.push(socket)
    socket.on('message', (data) => {
      const frame = decodeFrame(data as Buffer)
      frames.push(frame)
      onFrame(frame, (reply) => socket.send(encodeFrame(reply)))
    })
  })
  http.listen(0, '127.0.0.1')
  await once(http, 'listening')
  const address = `127.0.0.1:${(http.address() as AddressInfo).port}`

  return {
    frames,
    pageUrl: `http://${address}`,
    socketUrl: `ws://${address}`,
    push(channel: string, ...payload: [] | [unknown]) {
      const bytes = encodeFrame({ kind: 'push', channel, payload })
      for (const socket of sockets) socket.send(bytes)
    },
    loseConnection: () => sockets.forEach((socket) => socket.terminate()),
    stop() {
      sockets.forEach((socket) => socket.terminate())
      http.close()
      http.closeAllConnections()
    },
  }
}
