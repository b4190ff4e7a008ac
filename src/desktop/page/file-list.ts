// The files of one folder, as a list to choose from. Only the rows in sight exist, so that a folder with
// a hundred thousand files opens like any other.
import { latinLetter } from '../../shared/keymap/latin-letter'
import type { FolderEntry } from '../../shared/shell/ui-messages'
import { changeTime, entryIcon, fileSize } from './describe-entry'
import { element, onPress } from './element'
import type { Ground } from './ground'
import { icon } from './icon'
import type { Step, Steps } from './steps'

export interface FileListSetup {
  readonly label: string
  readonly several: boolean
  readonly steps: Steps
  readonly selected: () => void
  /** By Enter or a double click. */
  readonly activated: Step
  /** Backspace. */
  readonly leaveFolder: Step
  /** A path begins with this character. */
  readonly typePath: (start: string) => void
}

/**
 * Heights, row positions, presses and page steps are all reckoned from this number, so a row has
 * to be exactly this high on the screen.
 */
const ROW_HEIGHT = 24
const ROWS_AROUND = 8
const TYPED_TOGETHER_MS = 800

export class FileList {
  readonly #list: HTMLElement
  /**
   * Replaced as a whole by `show` and never changed in place. `#active` and `#anchor` are indexes
   * into it, so they are set anew whenever it is.
   */
  #entries: readonly FolderEntry[] = []
  #selected = new Map<string, FolderEntry>() // by path
  /**
   * The row that the keys act on, or -1 for none. It can differ from the selection: Ctrl with an
   * arrow moves it and selects nothing.
   */
  #active = -1
  /**
   * The fixed end of a range made with Shift. Extending leaves it alone, so the range can shrink
   * and turn round.
   */
  #anchor = 0
  #typed = { text: '', at: 0 }

  constructor(
    ground: Ground,
    private readonly scroller: HTMLElement,
    private readonly setup: FileListSetup,
  ) {
    this.#list = element('div', {
      class: 'rows',
      role: 'listbox',
      tabindex: 0,
      'aria-label': setup.label,
      'aria-multiselectable': setup.several && 'true',
    })
    scroller.append(this.#list)
    scroller.addEventListener('scroll', () => this.#draw())
    ground.onKey(this.#list, (event) => this.#hearKey(event))
    onPress(this.#list, (event) => this.#press(event))
  }

  get selection(): FolderEntry[] {
    return [...this.#selected.values()]
  }

  /** What was selected stays so where it is still to be seen. */
  show(entries: readonly FolderEntry[], select?: string): void {
    // Read before `#entries` is replaced, since the index means nothing in the new list. The path
    // finds the same file wherever it now stands.
    const active = select ?? this.#entries[this.#active]?.path
    const isSelected = ({ path }: FolderEntry) =>
      select === undefined ? this.#selected.has(path) : path === select
    this.#entries = entries
    this.#typed = { text: '', at: 0 } // letters that led into this folder are no part of a name in it
    // `filter` runs to its end against the old selection before `#select` replaces it. The map
    // then holds the new entry objects, and paths that are gone drop out.
    this.#select(entries.filter(isSelected))
    this.#active = entries.findIndex(({ path }) => path === active)
    this.#anchor = Math.max(0, this.#active)
    // The full height comes before any scrolling, because the browser limits `scrollTop` to the
    // height there is.
    this.#list.style.height = `${entries.length * ROW_HEIGHT}px`
    if (this.#active < 0) this.scroller.scrollTop = 0
    this.#draw()
    if (this.#active >= 0) this.#reveal()
    this.setup.selected()
  }

  selectNone(): void {
    this.#selected.clear()
    this.#changed()
  }

  focus(): void {
    this.#list.focus({ preventScroll: true })
  }

  #press(event: MouseEvent): void {
    // The rows are replaced at every draw, so the row is worked out from the height of the press
    // and not from its target. The list's top moves with scrolling: at -240, a press at 100 is 340
    // down the list, which is row 14.
    const index = Math.floor((event.clientY - this.#list.getBoundingClientRect().top) / ROW_HEIGHT)
    // A press above or below the rows gives an index without an entry.
    if (!this.#entries[index]) return
    if (event.detail === 2) return this.setup.steps.beginAnew(this.setup.activated)
    this.#moveTo(index, { extend: event.shiftKey, keep: event.ctrlKey || event.metaKey })
    if (event.ctrlKey || event.metaKey) this.#toggle()
  }

  #hearKey(event: KeyboardEvent): boolean {
    const { key, altKey, ctrlKey, metaKey } = event
    // False hands the key back to the ground, which goes on to the handlers of the surrounding
    // elements and then to its own keys.
    if (altKey) return false
    if ((key === '/' || key === '~') && !ctrlKey && !metaKey) {
      this.setup.typePath(key)
      return true
    }
    const step = this.#stepFor(event)
    if (step) this.setup.steps.add(step)
    return step !== undefined
  }

  /** The step looks at the files only when its turn has come: they may still be on their way. */
  #stepFor(event: KeyboardEvent): Step | undefined {
    const { key, shiftKey, ctrlKey, metaKey } = event
    const mod = ctrlKey || metaKey
    // Two rows fewer than fit, so that some remain in sight as a guide: a height of 480 holds 20
    // rows and moves by 18.
    const page = Math.floor(this.scroller.clientHeight / ROW_HEIGHT) - 2
    // Functions and not numbers, because steps queued earlier may move `#active` before this one
    // runs. `#moveTo` brings any result into range, so Infinity means the last row.
    const to = {
      ArrowDown: () => this.#active + 1,
      ArrowUp: () => (this.#active < 0 ? Infinity : this.#active - 1),
      PageDown: () => this.#active + page,
      PageUp: () => this.#active - page,
      Home: () => 0,
      End: () => Infinity,
    }[key]
    if (to) return () => this.#moveTo(to(), { extend: shiftKey, keep: mod })
    if (key === 'Enter' && !mod) return this.setup.activated
    if (key === 'Backspace') return this.setup.leaveFolder
    if (mod && latinLetter(event) === 'a') return () => this.#selectAll()
    // A space belongs to the name while one is being typed, as in "my file"; otherwise it toggles
    // the row. Which of the two holds is decided when the step runs, after the letters queued
    // before it.
    if (key === ' ')
      return () => (mod || this.#typed.text === '' ? this.#toggle() : this.#find(key))
    // Named keys such as "F5" are longer than one character. They and the remaining chords give no
    // step, so `#hearKey` reports them as not taken.
    return key.length > 1 || mod ? undefined : () => this.#find(key)
  }

  #moveTo(index: number, { extend = false, keep = false } = {}): void {
    if (this.#entries.length === 0) return
    // From -1, ArrowDown gives 0. In a list of 10, Infinity gives 9.
    this.#active = Math.min(Math.max(0, index), this.#entries.length - 1)
    const entry = this.#entries[this.#active]
    if (extend && this.setup.several) {
      // With the anchor at 5 and the active row at 2, rows 2 to 5 are taken. The comparison is
      // needed because a plain sort compares as text and puts 10 before 9.
      const [from = 0, to = 0] = [this.#anchor, this.#active].sort((a, b) => a - b)
      this.#select(this.#entries.slice(from, to + 1).filter(isFile))
    } else if (!keep || !this.setup.several) {
      this.#anchor = this.#active
      this.#select(entry ? [entry] : [])
    }
    this.#reveal()
    this.#changed()
  }

  /** A folder is opened and not chosen, so it is never one of several. */
  #toggle(): void {
    const entry = this.#entries[this.#active]
    if (!entry) return
    // A later Shift range starts from the row toggled last, even if it was toggled off.
    this.#anchor = this.#active
    if (this.#selected.has(entry.path)) this.#selected.delete(entry.path)
    else if (!this.setup.several || entry.kind === 'folder') this.#select([entry])
    else this.#select([...this.selection.filter(isFile), entry])
    this.#changed()
  }

  #selectAll(): void {
    if (!this.setup.several) return
    this.#select(this.#entries.filter(isFile))
    this.#changed()
  }

  /**
   * Only replaces the map, whose order is that of `entries`. The caller has to draw and report
   * afterwards, mostly through `#changed`.
   */
  #select(entries: readonly FolderEntry[]): void {
    this.#selected = new Map(entries.map((entry) => [entry.path, entry]))
  }

  /** Letters typed in a row find the next name that begins with them. */
  #find(letter: string): void {
    const now = performance.now()
    const text = now - this.#typed.at < TYPED_TOGETHER_MS ? this.#typed.text + letter : letter
    this.#typed = { text, at: now }
    // Empties the text once typing has paused, so that a space toggles again. A later letter has
    // set a new `at`, which makes the older timers do nothing.
    setTimeout(() => {
      if (this.#typed.at === now) this.#typed = { text: '', at: 0 }
    }, TYPED_TOGETHER_MS)
    const begins = ({ name }: FolderEntry) => name.toLowerCase().startsWith(text.toLowerCase())
    // A single letter starts below the active row, so pressing it again goes on to the next match.
    // A longer text starts at the active row itself: if "a" led to "abc", adding "b" stays there.
    // Without a match further down, the search begins again at the top.
    const start = Math.max(0, text.length > 1 ? this.#active : this.#active + 1)
    const after = this.#entries.slice(start).findIndex(begins)
    const found = after >= 0 ? start + after : this.#entries.findIndex(begins)
    if (found >= 0) this.#moveTo(found)
  }

  #changed(): void {
    this.#draw()
    this.setup.selected()
  }

  #reveal(): void {
    const { scroller } = this
    const head = this.#list.offsetTop // the height of the column titles, which stay above the rows
    const top = this.#active * ROW_HEIGHT
    // The smallest `scrollTop` that shows the whole row. With a head of 24, row 30 and a height of
    // 480 it is 24 + 720 + 24 - 480 = 288. Anything from 288 to 720 stays as it is, so the list
    // moves no more than it must.
    const end = head + top + ROW_HEIGHT - scroller.clientHeight
    if (top < scroller.scrollTop) scroller.scrollTop = top
    else if (end > scroller.scrollTop) scroller.scrollTop = end
  }

  #draw(): void {
    const { scrollTop, clientHeight } = this.scroller
    // Scrolled to 2400 with a height of 480, rows 100 to 119 are in sight and 92 to 127 are made.
    // An `end` past the last entry does no harm, as `slice` stops there.
    const first = Math.max(0, Math.floor(scrollTop / ROW_HEIGHT) - ROWS_AROUND)
    const end = Math.ceil((scrollTop + clientHeight) / ROW_HEIGHT) + ROWS_AROUND
    const rows = this.#entries
      .slice(first, end)
      .map((entry, offset) => this.#row(entry, first + offset))
    this.#list.replaceChildren(...rows)
    // The focus stays on the list, and this attribute names the active row to assistive
    // technology. It is emptied while that row is scrolled away and has no element to point to.
    const active = rows.find(({ id }) => id === rowId(this.#active))
    this.#list.setAttribute('aria-activedescendant', active?.id ?? '')
  }

  /**
   * Position and set size are given outright, since assistive technology could otherwise count
   * only the rows that exist.
   */
  #row(entry: FolderEntry, index: number): HTMLElement {
    const row = element(
      'div',
      {
        class: index === this.#active ? 'row active' : 'row',
        role: 'option',
        id: rowId(index),
        'aria-selected': String(this.#selected.has(entry.path)),
        'aria-posinset': index + 1,
        'aria-setsize': this.#entries.length,
      },
      element('span', { class: 'name' }, icon(entryIcon(entry)), entry.name),
      element('span', { class: 'size' }, entry.kind === 'file' ? fileSize(entry.size) : ''),
      element('span', { class: 'time' }, changeTime(entry.changedAt)),
    )
    row.style.top = `${index * ROW_HEIGHT}px`
    return row
  }
}

const isFile = ({ kind }: FolderEntry) => kind === 'file'

function rowId(index: number): string {
  return `file-${index}`
}
