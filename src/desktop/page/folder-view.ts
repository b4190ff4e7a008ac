// What the file dialogs show of the folder they are in: its files in the wanted order, why there are
// none, and the row in which a new folder gets its name.
import type { FolderEntry, FolderListing } from '../../shared/shell/ui-messages'
import { arrangeEntries, type Arrangement } from './arrange-entries'
import { button, element } from './element'
import { FileList, type FileListSetup } from './file-list'
import type { Ground } from './ground'
import { icon } from './icon'

/**
 * The label is left out because the constructor derives it from the arrangement.
 */
interface FolderViewSetup extends Omit<FileListSetup, 'label'> {
  /**
   * Only the arrangement to begin with. Later changes live in `#arrangement`, which the getter of
   * the same name returns.
   */
  readonly arrangement: Arrangement
  /**
   * Gets the text just as it was typed, which may be empty.
   */
  readonly named: (newFolder: string) => void
}

/**
 * Each id serves three ends: the `sortBy` value, a class of the button, and the test that leaves
 * out the size.
 */
const COLUMNS = [
  { id: 'name', title: 'Name', label: 'Sort by name' },
  { id: 'size', title: 'Size', label: 'Sort by size' },
  { id: 'changedAt', title: 'Changed', label: 'Sort by date' },
] as const

export class FolderView {
  readonly #columns = element('div', { class: 'columns' })
  readonly #nothing = element('p', { class: 'nothing', role: 'status' })
  /**
   * Also the element that `FileList` scrolls and appends its rows to, so the titles come first,
   * then the list, then `#nothing`.
   */
  readonly place = element('div', { class: 'files' }, this.#columns)
  readonly #files: FileList
  #arrangement: Arrangement
  /**
   * Everything the folder holds, before arranging, so that `arrange` can bring back entries that
   * were left out.
   */
  #entries: readonly FolderEntry[] = []
  #newName: HTMLInputElement | undefined

  constructor(
    private readonly ground: Ground,
    private readonly setup: FolderViewSetup,
  ) {
    this.#arrangement = setup.arrangement
    const label = setup.arrangement.foldersOnly ? 'Folders' : 'Files'
    this.#files = new FileList(ground, this.place, { ...setup, label })
    this.place.append(this.#nothing)
    this.place.classList.toggle('folders', setup.arrangement.foldersOnly)
    this.#drawColumns()
    ground.onKey(this.#columns, ({ key }) => this.#moveInColumns(key))
  }

  get selection(): FolderEntry[] {
    return this.#files.selection
  }

  get arrangement(): Arrangement {
    return this.#arrangement
  }

  show({ entries }: Pick<FolderListing, 'entries'>, select?: string): void {
    // A listing that arrives while the user is typing a name leaves the row and its text alone. A
    // row without the focus is given up.
    if (this.ground.focused !== this.#newName) this.#dropName()
    this.#entries = entries
    this.#draw(select)
  }

  arrange(change: Partial<Arrangement>): void {
    this.#arrangement = { ...this.#arrangement, ...change }
    this.#drawColumns()
    // Without `select`, the list keeps its selection by path, apart from files that the new
    // arrangement no longer shows.
    this.#draw()
  }

  selectNone(): void {
    this.#files.selectNone()
  }

  focus(): void {
    this.#files.focus()
  }

  /** Asks for the name in a row of its own; again, with the problem, when the disk refused it. */
  nameFolder(offered = 'New folder', problem?: string): void {
    // Removes an earlier row first, so there is never more than one. If it had the focus, that
    // goes to the list for a moment and to the new field at the end.
    this.#dropName()
    const name = element('input', { class: 'input', 'aria-label': 'Name of the new folder' })
    name.value = offered
    name.ariaInvalid = String(problem !== undefined)
    this.#newName = name
    this.#columns.after(
      element(
        'div',
        { class: 'new-folder' },
        icon('folder'),
        name,
        element('p', { role: 'alert' }, problem),
      ),
    )
    this.#nothing.hidden = true
    this.place.scrollTop = 0
    // False for other keys lets the browser put the characters into the field.
    this.ground.onKey(name, ({ key }) => {
      if (key === 'Escape') this.#dropName()
      else if (key === 'Enter') this.finishNaming()
      else return false
      return true
    })
    name.select()
    name.focus()
  }

  finishNaming(): void {
    // Read before `#dropName`, which forgets the field. Without an open row this is undefined and
    // `named` is not called, while an empty name is passed on.
    const name = this.#newName?.value
    this.#dropName()
    if (name !== undefined) this.setup.named(name)
  }

  #dropName(): void {
    if (!this.#newName) return
    // Asked before the removal, since a removed field no longer has the focus. Only then does the
    // list take it, so a control elsewhere does not lose it.
    const hadFocus = this.ground.focused === this.#newName
    this.#newName.parentElement?.remove()
    this.#newName = undefined
    this.#nothing.hidden = false
    if (hadFocus) this.focus()
  }

  #draw(select?: string): void {
    const shown = arrangeEntries(this.#entries, this.#arrangement)
    this.#files.show(shown, select)
    const { foldersOnly } = this.#arrangement
    // Two different cases leave no rows: a folder with no entries, and one whose entries the
    // arrangement all left out. Three entries of which none is shown give one of the last two
    // texts.
    this.#nothing.textContent =
      shown.length > 0
        ? ''
        : this.#entries.length === 0
          ? 'This folder is empty.'
          : foldersOnly
            ? 'No folders in here.'
            : 'No files of this type in here.'
  }

  #drawColumns(): void {
    const { sortBy, descending, foldersOnly } = this.#arrangement
    // The buttons are about to be replaced, and the focus would vanish with the old one. It is
    // noted here and given to the new button of the sorted column below.
    const hadFocus = this.#columns.contains(this.ground.focused)
    const shown = COLUMNS.filter(({ id }) => !foldersOnly || id !== 'size')
    this.#columns.replaceChildren(
      ...shown.map(({ id, title, label }) => {
        // A press on the sorted column turns its order round; on another, it sorts by that one.
        // From names ascending, "Size" gives sizes descending, and a second press gives them
        // ascending.
        const sorts = id === sortBy
        return button(
          {
            class: `column ${id}`,
            'aria-label': label,
            'aria-pressed': String(sorts),
            tabindex: sorts ? 0 : -1, // arrows lead to the others
          },
          // Names begin with A, sizes and dates with the largest.
          () => this.arrange({ sortBy: id, descending: sorts ? !descending : id !== 'name' }),
          title,
          sorts ? element('span', { class: 'arrow' }, descending ? '↓' : '↑') : undefined,
        )
      }),
    )
    if (hadFocus) this.#columns.querySelector<HTMLElement>('[tabindex="0"]')?.focus()
  }

  #moveInColumns(key: string): boolean {
    const { focused } = this.ground
    const next = {
      ArrowLeft: focused?.previousElementSibling,
      ArrowRight: focused?.nextElementSibling,
    }[key]
    if (next instanceof HTMLElement) next.focus()
    // A sibling is null at either end and undefined for other keys. Both report the key as not
    // taken.
    return next != null
  }
}
