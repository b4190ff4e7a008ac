// Lets the gallery show a control as if it were hovered, pressed or focused: wherever the style sheet
// says `:hover`, the class `is-hover` counts as well.

const states = [
  [/(?<!\\):hover\b/g, ':is(:hover, .is-hover)'],
  [/(?<!\\):active\b/g, ':is(:active, .is-active)'],
  [/(?<!\\):focus-visible\b/g, ':is(:focus-visible, .is-focus)'],
] as const

export function drawForcedStates(): void {
  const rewrite = () => {
    for (const sheet of document.querySelectorAll('style')) {
      let css = sheet.textContent
      if (css.includes('.is-hover')) continue
      for (const [pseudoClass, withClass] of states) css = css.replace(pseudoClass, withClass)
      if (css !== sheet.textContent) sheet.textContent = css
    }
  }
  rewrite()
  new MutationObserver(rewrite).observe(document.head, { childList: true, subtree: true })
}
