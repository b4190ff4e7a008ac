// A SQL snippet of the user's: typing its prefix in the editor offers the body as a template.

import { z } from 'zod'

export const UserSnippetShape = z.object({
  id: z.string(),
  name: z.string().min(1).max(120),
  prefix: z.string().min(1).max(40),
  description: z.string().max(300).default(''),
  body: z.string().max(50_000), // with tab stops such as $1 and ${2:name}
  createdAt: z.number(),
  updatedAt: z.number(),
})
export type UserSnippetShape = z.infer<typeof UserSnippetShape>
