// Makes what the shell draws. Names and paths come from outside, so a text never becomes markup here.

type Attributes = Record<string, string | number | boolean | undefined>

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: (Node | string | undefined)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) {
    if (value === undefined || value === false) continue
    made.setAttribute(name, value === true ? '' : String(value))
  }
  made.append(...children.filter((child) => child !== undefined))
  return made
}

export function button(
  attributes: Attributes,
  press: () => void,
  ...children: (Node | string | undefined)[]
): HTMLButtonElement {
  const made = element('button', { type: 'button', ...attributes }, ...children)
  onPress(made, press)
  return made
}

/** Acts on a press by the user or by assistive technology, but never on one by a script of the page. */
export function onPress(target: HTMLElement, press: (event: MouseEvent) => void): void {
  target.addEventListener('click', (event) => {
    if (event.isTrusted) press(event)
  })
}
