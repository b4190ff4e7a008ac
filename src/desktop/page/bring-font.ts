// An empty page has no fonts of its own, and the system's would change the look of the first question.
import inter from '../../../node_modules/@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?inline'

export function bringFont(): void {
  const font = new FontFace('Inter Variable', `url(${inter})`, { weight: '100 900' })
  document.fonts.add(font)
}
