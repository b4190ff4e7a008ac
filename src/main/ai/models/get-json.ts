// Fetches a public list as JSON, within limits: the server may be slow, wrong or endless.

const TIMEOUT_MS = 10_000
const MAX_BYTES = 5 * 1_024 * 1_024

export async function getJson(address: string, maxBytes = MAX_BYTES): Promise<unknown> {
  const response = await fetch(address, {
    headers: { Accept: 'application/json' },
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return JSON.parse(await readCapped(response, maxBytes))
}

async function readCapped(response: Response, maxBytes: number): Promise<string> {
  if (Number(response.headers.get('content-length')) > maxBytes) throw tooLarge()
  if (!response.body) throw new Error('The model list was empty.')
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of response.body) {
    size += part.byteLength
    if (size > maxBytes) throw tooLarge() // which also ends the transfer
    parts.push(part)
  }
  return Buffer.concat(parts).toString('utf8')
}

function tooLarge(): Error {
  return new Error('The model list is too large.')
}
