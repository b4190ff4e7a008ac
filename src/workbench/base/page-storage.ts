// What the window remembers between starts. A page without storage works all the same; it only forgets.

export function remembered(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function remember(key: string, text: string | null): void {
  try {
    store(key, text)
  } catch {
    // without storage, the page only forgets
  }
}

/**
 * Stores a text, or removes it when null. Throws when there is no room, but not on a full disk: the browser
 * writes later, and reports nothing.
 */
export function store(key: string, text: string | null): void {
  if (text === null) localStorage.removeItem(key)
  else localStorage.setItem(key, text)
}
