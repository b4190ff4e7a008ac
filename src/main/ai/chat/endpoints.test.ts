import { expect, test } from 'vitest'
import {
  DEFAULT_ENDPOINT,
  MODELS_URL,
  resolveAiEndpoint,
  resolveLocalAiEndpoint,
  resolveLocalModelsUrl,
  resolveModelsUrl,
} from './endpoints'

test.each([
  ['http://127.0.0.1:8080/any', true],
  ['http://[::1]:8080/any', true],
  ['https://openrouter.ai/api/v2/chat', true],
  ['http://openrouter.ai/api/v1/chat/completions', false], // the key would be readable on the way
  ['https://openrouter.ai.example.org/', false],
  ['https://127.0.0.1@example.org/', false],
  ['file://localhost/etc/passwd', false],
  ['openrouter', false],
])('%s may stand in for OpenRouter: %s', (address, mayStandIn) => {
  expect(resolveAiEndpoint(address)).toBe(mayStandIn ? address : DEFAULT_ENDPOINT)
  expect(resolveModelsUrl(address)).toBe(mayStandIn ? address : MODELS_URL)
})

test.each([
  ' http://127.0.0.1:11434/v1 ',
  'http://127.0.0.1:11434/v1//',
  'http://127.0.0.1:11434/v1/chat/completions/?key=1#top',
])('%s leads to both addresses of a local server', (url) => {
  const base = 'http://127.0.0.1:11434/v1'
  expect(resolveLocalAiEndpoint(url)).toEqual({ ok: true, endpoint: `${base}/chat/completions` })
  expect(resolveLocalModelsUrl(url)).toEqual({ ok: true, url: `${base}/models` })
})

test.each([
  [' ', 'No local model URL set'],
  ['localhost', '"localhost" is not a valid URL'],
  ['http://192.168.1.5:11434/v1', 'Nothing was sent'],
  ['http://me:secret@localhost/v1', 'must not contain a user name'],
])('%s is no local server', (url, words) => {
  expect(resolveLocalAiEndpoint(url)).toEqual({ ok: false, error: expect.stringContaining(words) })
})
