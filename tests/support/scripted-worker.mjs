// Stands in for the database worker where a test needs one that misbehaves on request: the SQL of a
// query says how.
const received = []
let mute = false

process.on('message', (/** @type {any} */ request) => {
  received.push(request.kind)
  const { id, kind } = request
  if (kind === 'ping' && !mute) {
    process.send?.({ kind, id, echo: request.message, timestamp: Date.now() })
  }
  if (kind !== 'query') return
  switch (request.sql) {
    case 'die':
      return process.exit(3)
    case 'hang':
      return
    case 'stop answering pings':
      mute = true
      break
    case 'answer nonsense':
      return process.send?.({ kind: 'queryResult', id, result: { columns: 'none' } })
  }
  const result = { columns: [], rows: [[process.pid, received]], rowCount: 1, durationMs: 0 }
  process.send?.({ kind: 'queryResult', id, result })
})

process.send?.({ kind: 'ready', id: 'boot' })
