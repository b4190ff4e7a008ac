// The settings arrive after the page has been drawn. So that a dark workbench does not start with a
// white flash, the look of the last time is kept in the page's storage; public/first-paint.js puts it
// back before anything is drawn.

const KEY = 'ketrel.appearance'

export function rememberAppearance(): void {
  const { classList, style } = document.documentElement
  const classes = [...classList].filter((name) => /^(dark|plain-rows|theme-.+)$/.test(name))
  const variables = ['--font-sans', '--font-mono']
    .map((name) => [name, style.getPropertyValue(name)])
    .filter(([, value]) => value)
  try {
    localStorage.setItem(KEY, JSON.stringify({ classes, variables }))
  } catch {
    // If the storage is full or forbidden, the next start only begins with the flash.
  }
}
