// The longest timeout that holds everywhere, about 24 days. PostgreSQL refuses a longer one, and a Node
// timer that long fires at once.
export const MAX_TIMEOUT_MS = 2_147_483_647
