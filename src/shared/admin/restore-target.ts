// May pg_restore be given this database name? It would read some names as the address of another server.

export const UNSAFE_RESTORE_TARGET = 'This database name cannot be passed to pg_restore safely.'

export function isSafeRestoreDatabaseName(name: string): boolean {
  return name !== '' && !/[\0=]|^postgres(?:ql)?:\/\//i.test(name)
}
