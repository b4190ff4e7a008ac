// Gives the shell the page's look: light or dark, the palette, and the fonts that the user chose.
import type { ShownTheme } from '../../shared/shell/ui-messages'

export function wearTheme(floor: HTMLElement, { dark, palette }: ShownTheme): void {
  floor.className = ['floor palette-default', dark && 'dark', palette && `theme-${palette}`]
    .filter(Boolean)
    .join(' ')
}

/** Applies the page's theme now and after each change, and reports it. */
export function followTheme(
  page: HTMLElement,
  floor: HTMLElement,
  tell: (theme: ShownTheme) => void,
): void {
  let told = ''
  const follow = () => {
    const theme = pageTheme(page)
    wearTheme(floor, theme)
    for (const font of ['--font-sans', '--font-mono']) {
      floor.style.setProperty(font, page.style.getPropertyValue(font))
    }
    if (told === JSON.stringify(theme)) return
    told = JSON.stringify(theme)
    tell(theme)
  }
  follow()
  new MutationObserver(follow).observe(page, { attributeFilter: ['class', 'style'] })
}

function pageTheme({ classList }: HTMLElement): ShownTheme {
  const palette = [...classList].find((name) => name.startsWith('theme-'))?.slice('theme-'.length)
  return { dark: classList.contains('dark'), ...(palette && { palette }) }
}

/** Whether the empty page is dark, judged by its background. Needed before any page has reported a theme. */
export function groundIsDark(): boolean {
  const color = getComputedStyle(document.body ?? document.documentElement).backgroundColor
  const [red = 255, green = 255, blue = 255, alpha = 1] = (color.match(/[\d.]+/g) ?? []).map(Number)
  return alpha > 0 && red + green + blue < 384
}
