// Newer versions of pg_dump and pg_restore set some settings whatever server will get the dump. An older server does
// not know them, and would end the restore there.

const KNOWN_SINCE = { default_table_access_method: 12, transaction_timeout: 17 }

/** The settings of dumps that a major version lacks. None when the version is not known. */
export function settingsUnknownTo(major: number | null): string[] {
  return Object.entries(KNOWN_SINCE).flatMap(([name, since]) =>
    major !== null && major < since ? name : [],
  )
}

/** The name of the setting, if the text is nothing but one of these statements. */
export function settingOfDump(statement: string): string | undefined {
  const name = /^\s*SET\s+(\w+)\s*=\s*(?:\w+|'[^']*'|"[^"]*")(?:\s*;)?\s*$/i.exec(statement)?.[1]
  return name !== undefined && Object.hasOwn(KNOWN_SINCE, name.toLowerCase())
    ? name.toLowerCase()
    : undefined
}
