// Which statements of a tab did the assistant write? They are audited as its own when they run later.

const appliedByTab = new Map<string, string>()

export function markAiApplied(tabId: string | undefined, sql: string): void {
  const text = normalized(sql)
  if (tabId && text) appliedByTab.set(tabId, `${appliedByTab.get(tabId) ?? ''}\n${text}`)
}

export function isAiApplied(tabId: string, statement: string): boolean {
  const text = normalized(statement)
  return text !== '' && (appliedByTab.get(tabId)?.includes(text) ?? false)
}

function normalized(sql: string): string {
  return sql.replace(/\s+/g, ' ').trim().replace(/;$/, '').toLowerCase()
}
