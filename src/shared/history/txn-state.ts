// Whether the primary session has a transaction open; after an error only a rollback is accepted.

import { z } from 'zod'

export const TxnState = z.enum(['none', 'active', 'error'])
export type TxnState = z.infer<typeof TxnState>
