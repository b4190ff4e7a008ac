// All checks of a PostgreSQL server, in the order in which they run.

import type { PgCheck } from '../pg-check'

export const PG_CHECKS: readonly PgCheck[] = []
