// Whether an SSH server is the one the user trusted: what is remembered about it, and the question that
// the user answers when its key is new or another one.

import { z } from 'zod'

// No answer within this time refuses the key.
export const HOST_KEY_PROMPT_TIMEOUT_MS = 50_000

export const KnownHostEntry = z.object({
  host: z.string(), // as the tunnel named it
  port: z.int().min(1).max(65_535),
  key: z.string().min(1), // Base64 of the key blob that the server presented
  type: z.string().optional(),
  addedAt: z.int().min(0),
})
export type KnownHostEntry = z.infer<typeof KnownHostEntry>

const prompt = {
  requestId: z.string(),
  host: z.string(),
  port: z.number(),
  fingerprint: z.string(),
}

export const SshHostKeyPrompt = z.discriminatedUnion('kind', [
  z.object({ ...prompt, kind: z.literal('unknown') }),
  z.object({ ...prompt, kind: z.literal('changed'), expectedFingerprint: z.string() }),
])
export type SshHostKeyPrompt = z.infer<typeof SshHostKeyPrompt>

export const SshHostKeyAnswer = z.object({ requestId: z.string(), accept: z.boolean() })
export type SshHostKeyAnswer = z.infer<typeof SshHostKeyAnswer>
