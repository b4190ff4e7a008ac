// The menu bar: always there, entered with F10 or Alt or the pointer, left with Escape.
import { matchesChord, type KeyPress } from '../../shared/keymap/match-chord'
import type { ShownMenu } from '../../shared/shell/ui-messages'
import { button, element } from './element'
import type { Ground } from './ground'
import { acceleratorChord, shownShortcut } from './shortcut'

const EDGE = 4 // between a menu and the window's side, and between its side and its texts

export class MenuBar {
  /** There is a page for its items to act on. */
  usable = false
  #menus: readonly ShownMenu[] = []
  #entered = false
  #menu: HTMLElement | undefined // the open menu
  readonly #titles = element('div', { role: 'menubar', 'aria-label': 'Menu' })
  /** A dialog, so that it can rise above the page, whose own dialogs would keep the keys from it. */
  readonly #bar = element('dialog', { class: 'menubar', role: 'none', open: true }, this.#titles)

  constructor(
    private readonly ground: Ground,
    private readonly choose: (menu: number, item: number) => void,
  ) {
    ground.floor.append(this.#bar)
    ground.onKey(this.#bar, (event) => this.#hearKey(event))
    // While the bar is entered, a press beside it goes to its backdrop, and arrives as one on the bar
    // itself.
    this.#bar.addEventListener('mousedown', (event) => {
      if (event.isTrusted && event.target === this.#bar) this.leave()
    })
    window.addEventListener('blur', (event) => {
      if (event.isTrusted && event.target === window) this.leave()
    })
  }

  show(menus: readonly ShownMenu[]): void {
    this.leave()
    this.#menus = menus
    this.#titles.replaceChildren(...menus.map((menu, index) => this.#makeTitle(menu, index)))
  }

  enter(): void {
    if (this.#entered || this.ground.isCovered || !this.usable || this.#menus.length === 0) return
    this.#entered = true
    this.#bar.removeAttribute('open')
    this.ground.raise(this.#bar, () => this.leave())
    this.#titleAt(0)?.focus()
  }

  leave(): void {
    if (!this.#entered) return
    this.#entered = false
    this.#hangUp()
    // The bar stays on the screen, so a title would keep the focus where the page had none.
    if (this.ground.focused instanceof HTMLElement) this.ground.focused.blur()
    this.ground.lower(this.#bar)
    this.#bar.setAttribute('open', '')
  }

  /** What the item with these keys does. The browser itself runs those that edit text. */
  itemFor(press: KeyPress): (() => void) | undefined {
    if (!this.usable) return undefined
    for (const [menu, { items }] of this.#menus.entries()) {
      const item = items.findIndex(
        (item) =>
          item.kind === 'item' &&
          item.shortcut !== undefined &&
          !item.editsText &&
          matchesChord(press, acceleratorChord(item.shortcut)),
      )
      if (item >= 0) return () => this.choose(menu, item)
    }
    return undefined
  }

  #makeTitle({ label }: ShownMenu, index: number): HTMLElement {
    const title = element(
      'button',
      {
        role: 'menuitem',
        'aria-haspopup': 'menu',
        'aria-expanded': 'false',
        tabindex: -1,
        disabled: !this.usable,
      },
      label,
    )
    title.addEventListener('mousedown', (event) => {
      if (!event.isTrusted || event.button !== 0) return
      event.preventDefault() // or the press would take the focus that the menu gets
      if (title.ariaExpanded === 'true') this.leave()
      else this.#open(index)
    })
    title.addEventListener('pointerenter', (event) => {
      if (event.isTrusted && this.#menu) this.#open(index)
    })
    // A press of the pointer has opened the menu already. This is for assistive technology, which sends
    // only the click.
    title.addEventListener('click', (event) => {
      if (event.isTrusted && event.detail === 0) this.#open(index, 'first')
    })
    return title
  }

  #open(index: number, focus?: 'first' | 'last'): void {
    const menu = this.#menus[index]
    const title = this.#titleAt(index)
    if (!menu || !title || (title.ariaExpanded === 'true' && !focus)) return
    this.enter()
    if (!this.#entered) return
    this.#hangUp()
    title.ariaExpanded = 'true'
    this.#menu = element(
      'div',
      { class: 'pop menu', role: 'menu', 'aria-label': menu.label, tabindex: -1 },
      ...menu.items.map((item, place) =>
        item.kind === 'separator'
          ? element('div', { class: 'separator', role: 'separator' })
          : this.#makeItem(item.label, item.shortcut, () => this.#choose(index, place)),
      ),
    )
    this.#bar.append(this.#menu)
    const room = this.#bar.clientWidth - this.#menu.offsetWidth - EDGE
    this.#menu.style.left = `${Math.min(title.offsetLeft - EDGE, room)}px`
    const items = this.#items()
    const chosen = focus === 'last' ? items.at(-1) : focus && items[0]
    ;(chosen ?? this.#menu).focus()
  }

  #makeItem(label: string, shortcut: string | undefined, choose: () => void): HTMLElement {
    const keys = shortcut && element('span', { class: 'keys' }, shownShortcut(shortcut))
    const item = button(
      { class: 'item', role: 'menuitem', tabindex: -1 },
      choose,
      label,
      keys || undefined,
    )
    item.addEventListener('pointerenter', () => item.focus())
    item.addEventListener('pointerleave', () => this.#menu?.focus())
    // The press may have begun on the title.
    item.addEventListener('mouseup', (event) => {
      if (event.isTrusted && event.button === 0) choose()
    })
    return item
  }

  #choose(menu: number, item: number): void {
    if (!this.#entered) return // a click follows the release that chose it
    this.leave()
    this.choose(menu, item)
  }

  #hangUp(): void {
    this.#menu?.remove()
    this.#menu = undefined
    for (const title of this.#titles.children) title.ariaExpanded = 'false'
  }

  #hearKey({ key }: KeyboardEvent): boolean {
    const titles = [...this.#titles.children]
    const focused = this.ground.focused
    const open = titles.findIndex((title) => title.ariaExpanded === 'true')
    const title = open >= 0 ? open : Math.max(0, titles.indexOf(focused as Element))
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key]
    if (step) {
      const next = (title + step + titles.length) % titles.length
      if (open >= 0) this.#open(next, 'first')
      else this.#titleAt(next)?.focus()
    } else if (['F10', 'Alt', 'Tab'].includes(key)) {
      this.leave()
    } else if (open >= 0) {
      return this.#moveInMenu(key)
    } else if (['ArrowDown', 'Enter', ' '].includes(key)) {
      this.#open(title, 'first')
    } else if (key === 'ArrowUp') {
      this.#open(title, 'last')
    } else {
      const named = titles.findIndex((title) => startsWith(title, key))
      if (named < 0) return false
      this.#open(named, 'first')
    }
    return true
  }

  #moveInMenu(key: string): boolean {
    const items = this.#items()
    const at = items.indexOf(this.ground.focused as HTMLElement)
    const after = [...items.slice(at + 1), ...items.slice(0, at + 1)]
    const next = {
      ArrowDown: after[0],
      ArrowUp: items.at(at < 0 ? -1 : at - 1),
      Home: items[0],
      End: items.at(-1),
    }[key]
    const target = next ?? after.find((item) => startsWith(item, key))
    target?.focus()
    return target !== undefined
  }

  #items(): HTMLElement[] {
    return [...(this.#menu?.querySelectorAll<HTMLElement>('.item') ?? [])]
  }

  #titleAt(index: number): HTMLElement | undefined {
    return this.#titles.children[index] as HTMLElement | undefined
  }
}

function startsWith(element: Element, key: string): boolean {
  return (
    key.length === 1 &&
    key !== ' ' &&
    !!element.textContent?.toLowerCase().startsWith(key.toLowerCase())
  )
}
