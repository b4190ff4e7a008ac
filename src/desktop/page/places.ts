// The folders that the file dialogs offer at the side. One stop for the Tab key; arrows lead on.
import type { Place, Places } from '../../shared/shell/ui-messages'
import { button, element } from './element'
import type { Ground } from './ground'
import { icon, type IconName } from './icon'

const ICONS: Record<Place['kind'], IconName> = {
  home: 'house',
  documents: 'file-text',
  downloads: 'download',
  folder: 'folder',
}

/**
 * Arrow keys move through both groups as one list, while tabIndex keeps a single button in the Tab
 * order.
 */
export class PlacesPanel {
  readonly place = element('nav', { class: 'places', 'aria-label': 'Places' })
  /**
   * Each button with its path. A Map keeps the order of insertion, which here is the order on the
   * screen, so mark and #move use it as their list.
   */
  readonly #buttons = new Map<HTMLButtonElement, string>()
  #folder = ''

  constructor(
    private readonly ground: Ground,
    private readonly go: (folder: string) => void,
  ) {
    ground.onKey(this.place, ({ key }) => this.#move(key))
  }

  show({ places, recent }: Places): void {
    this.#buttons.clear()
    // #group also enters its buttons in the map, so the map is cleared before this, and Places
    // must be built ahead of Recent for the arrows to follow the screen.
    this.place.replaceChildren(...this.#group('Places', places), ...this.#group('Recent', recent))
    this.mark(this.#folder)
  }

  /** The folder that is open now, if it is among them. */
  mark(folder: string): void {
    this.#folder = folder
    const buttons = [...this.#buttons]
    // A path may stand in both groups; the first button with it is the one marked.
    const here = buttons.find(([, path]) => path === folder)?.[0]
    for (const [one] of buttons) {
      // With no match the first button takes the 0, so Tab still reaches the panel.
      one.tabIndex = one === (here ?? buttons[0]?.[0]) ? 0 : -1
      one.ariaCurrent = String(one === here)
    }
  }

  #group(title: string, places: readonly Place[]): HTMLElement[] {
    if (places.length === 0) return []
    const buttons = places.map(({ kind, label, path }) => {
      const one = button(
        { class: 'place', title: path },
        () => this.go(path),
        icon(ICONS[kind]),
        element('span', { class: 'cut' }, label),
      )
      this.#buttons.set(one, path)
      return one
    })
    return [element('h3', {}, title), ...buttons]
  }

  #move(key: string): boolean {
    const buttons = [...this.#buttons.keys()]
    // On the last of three buttons `at` is 2, ArrowDown looks up buttons[3], and the undefined
    // result returns false: the focus stays, and the key counts as not handled.
    const at = buttons.indexOf(this.ground.focused as HTMLButtonElement)
    const next = {
      ArrowDown: buttons[at + 1],
      ArrowUp: buttons[at - 1],
      Home: buttons[0],
      End: buttons.at(-1),
    }[key]
    next?.focus()
    return next !== undefined
  }
}
