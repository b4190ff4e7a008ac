/** What the user reads of a request that they cancelled before the application or the worker had begun it. */
export const CANCELLED_UNSENT = 'Cancelled before anything was sent. Nothing was changed.'
