// Did a request to a model's server fail on the way there? Then the user can do something about it.

export function isUnreachable(cause: unknown): boolean {
  // When a name has several addresses and each failed, the first failure says enough.
  const failure: unknown = cause instanceof AggregateError ? cause.errors[0] : cause
  return failure instanceof Error && 'syscall' in failure // connect, getaddrinfo, read
}
