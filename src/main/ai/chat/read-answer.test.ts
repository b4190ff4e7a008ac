import { expect, test } from 'vitest'
import { delta, finish } from '../../../../tests/support/model-server'
import { readAnswer, type Answer } from './read-answer'

async function read(frames: readonly string[], pieceLength = 1_000): Promise<Answer> {
  const bytes = Buffer.from(frames.map((frame) => `${frame}\r\n\r\n`).join(''))
  async function* body() {
    for (let at = 0; at < bytes.length; at += pieceLength)
      yield bytes.subarray(at, at + pieceLength)
  }
  const heard: string[] = []
  const answer = await readAnswer(body(), (text) => heard.push(text))
  expect(heard.join('')).toBe(answer.text)
  return answer
}

const call = (piece: Record<string, unknown>) => delta({ content: null, tool_calls: [piece] })

test('an answer reads the same wherever it is cut', async () => {
  const details = [{ type: 'reasoning.text', text: 'Hm', signature: 's' }]
  const frames = [
    ': PROCESSING',
    'event: message',
    delta({ content: '', reasoning: 'Let me think', reasoning_details: details }),
    delta({ content: 'Größe: ' }),
    delta({ content: '🐘\n' }),
    call({ index: 1, id: 'b', function: { name: 'second', arguments: '{}' } }),
    call({ index: 0, id: 'a', function: { name: 'first', arguments: '{"sql":' } }),
    call({ index: 0, function: { arguments: '"ü"}' } }),
    finish('tool_calls'),
    finish('tool_calls'),
    finish(null),
    'data:[DONE]',
    'data: after the end',
  ]
  for (let pieceLength = 1; pieceLength < 60; pieceLength++) {
    await expect(read(frames, pieceLength)).resolves.toEqual({
      text: 'Größe: 🐘\n',
      calls: [
        { id: 'a', name: 'first', arguments: '{"sql":"ü"}' },
        { id: 'b', name: 'second', arguments: '{}' },
      ],
      finishReason: 'tool_calls',
      reasoningDetails: details,
      hasGaps: false,
    })
  }
})

test.each([{ index: 0 }, {}])('parallel calls that all have the index %o', async (index) => {
  const { calls } = await read([
    call({ ...index, id: 'a', function: { name: 'count', arguments: '{"a":' } }),
    call({ ...index, id: 'a', function: { arguments: '1}' } }),
    call({ ...index, id: 'b', function: { name: 'count', arguments: '{"b":' } }),
    call({ ...index, function: { arguments: '2}' } }),
    finish('tool_calls'),
  ])
  expect(calls.map((made) => made.arguments)).toEqual(['{"a":1}', '{"b":2}'])
})

const failure = { code: 502, message: 'Provider returned error' }
test.each<[string, string[], string]>([
  [
    'an error beside choices',
    [`data: ${JSON.stringify({ error: failure, choices: [{ delta: {} }] })}`, 'data: [DONE]'],
    failure.message,
  ],
  [
    'an error within a choice',
    [`data: ${JSON.stringify({ choices: [{ error: failure, finish_reason: 'error' }] })}`],
    failure.message,
  ],
  ['an error line', [`error: ${JSON.stringify(failure)}`], failure.message],
  ['an error in words', ['data: {"error":"out of memory"}'], 'out of memory'],
  ['an error object', ['data: {"object":"error","message":"no such model"}'], 'no such model'],
  ['a stream that breaks off', [], 'broke off'],
])('%s is no complete answer', async (_, frames, words) => {
  await expect(read([delta({ content: 'SELECT 1' }), ...frames])).rejects.toThrow(words)
})

test.each([
  ['{"error":"Unexpected endpoint. (POST /chat/completions)"}', 'said: Unexpected endpoint.'],
  [
    '<!doctype html>\n<html><head><title>Log in to\n the Wi-Fi</title>',
    'said: Log in to the Wi-Fi',
  ],
])('a server that is none for models speaks for itself: %s', async (text, words) => {
  await expect(read([text])).rejects.toThrow(words)
})

test('a lost piece is told, a sign of life is not', async () => {
  const frames = [delta({ content: 'a' }), 'data: ping', finish('stop')]
  await expect(read(frames)).resolves.toMatchObject({ hasGaps: false })
  await expect(read(['data: {"choices":[{"del', ...frames])).resolves.toMatchObject({
    hasGaps: true,
  })
})
