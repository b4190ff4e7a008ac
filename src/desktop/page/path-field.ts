// Where the user types a path. Names that continue it show in grey behind the letters and below them.
import type { PathCompletions } from '../../shared/shell/ui-messages'
import { element, onPress } from './element'
import type { Ground } from './ground'

interface PathFieldSetup {
  readonly complete: (text: string) => Promise<PathCompletions>
  /** `likely` is the text as the field would complete it. */
  readonly enter: (text: string, likely?: string) => void
}

const MOST_SHOWN = 8

export class PathField {
  readonly input = element('input', {
    ...{ class: 'input mono', 'aria-label': 'Folder', role: 'combobox', spellcheck: 'false' },
    ...{ 'aria-autocomplete': 'list', 'aria-expanded': 'false', 'aria-controls': 'completions' },
    ...{ autocomplete: 'off' },
  })
  readonly #kept = element('span') // the folders typed so far, as wide as in the field
  readonly #begun = element('span')
  readonly #rest = element('span', { class: 'rest' })
  readonly #names = element('div', { class: 'pop menu mono', role: 'listbox', id: 'completions' })
  readonly place = element(
    'div',
    { class: 'path' },
    this.input,
    element(
      'div',
      { class: 'unwritten mono', 'aria-hidden': 'true' },
      this.#kept,
      this.#begun,
      this.#rest,
    ),
    this.#names,
  )
  #folder = ''
  #typing = false
  #completions: PathCompletions = { start: 0, names: [] }
  #chosen = 0
  #moved = false
  #newest = 0

  constructor(
    private readonly ground: Ground,
    private readonly setup: PathFieldSetup,
  ) {
    this.#names.hidden = true
    ground.onTyping(this.input, () => {
      this.#typing = true
      void this.#complete()
    })
    ground.onKey(this.input, (event) => this.#hearKey(event))
    this.input.addEventListener('blur', () => {
      this.#typing = false
      this.#offer()
    })
  }

  /** The text is the folder's own, not one that the user is still typing. */
  get isUnchanged(): boolean {
    return this.input.value === this.#folder
  }

  show(folder: string): void {
    const isFirst = this.#folder === ''
    this.#folder = folder
    if (isFirst && this.#typing) return // the user was faster than the disk
    this.#typing = false
    this.#type(folder)
    this.#offer()
  }

  /** The user has typed the first character elsewhere. */
  begin(text: string): void {
    this.input.focus()
    this.#typing = true
    this.#type(text)
  }

  #type(text: string): void {
    this.input.value = text
    this.input.setSelectionRange(text.length, text.length)
    this.input.scrollLeft = this.input.scrollWidth
    if (this.ground.focused === this.input) void this.#complete()
  }

  async #complete(): Promise<void> {
    const newest = ++this.#newest
    const text = this.input.value
    const found = await this.setup.complete(text)
    if (newest !== this.#newest) return
    // After a separator nothing is begun yet, and Tab leads on as usual.
    if (found.start < text.length && text !== '~') this.#offer(found)
    else this.#offer()
  }

  #offer(completions: PathCompletions = { start: 0, names: [] }): void {
    this.#newest++ // an answer on its way would be about another text
    const { start, names } = completions
    this.#completions = completions
    this.#chosen = 0
    this.#moved = false
    this.#names.hidden = names.length === 0
    this.input.ariaExpanded = String(names.length > 0)
    this.#names.replaceChildren(
      ...names.slice(0, MOST_SHOWN).map((name, index) => {
        const option = element('div', { class: 'item', role: 'option', id: `name-${index}` }, name)
        option.addEventListener('mousedown', (event) => event.preventDefault()) // the field keeps the focus
        onPress(option, () => this.#take(index))
        return option
      }),
    )
    this.#kept.textContent = this.input.value.slice(0, start)
    this.#begun.textContent = this.input.value.slice(start)
    this.#mark()
    const left = this.#kept.offsetWidth - this.input.scrollLeft
    const room = this.input.offsetWidth - this.#names.offsetWidth
    this.#names.style.left = `${Math.max(0, Math.min(left, room))}px`
  }

  #mark(): void {
    const options = [...this.#names.children]
    options.forEach((option, index) => (option.ariaSelected = String(index === this.#chosen)))
    this.input.setAttribute('aria-activedescendant', options[this.#chosen]?.id ?? '')
    const name = this.#completions.names[this.#chosen] ?? ''
    const overflows = this.input.scrollWidth > this.input.clientWidth
    this.#rest.textContent = overflows ? '' : name.slice(this.#begun.textContent?.length)
  }

  #take(index = this.#chosen): void {
    this.#type(this.#completed(index))
  }

  #completed(index = this.#chosen): string {
    const { start, names } = this.#completions
    return this.input.value.slice(0, start) + (names[index] ?? '')
  }

  #hearKey({ key, shiftKey }: KeyboardEvent): boolean {
    const shown = this.#names.childElementCount
    if (shown > 0) {
      const step = { ArrowDown: 1, ArrowUp: -1 }[key]
      if (step) {
        this.#chosen = (this.#chosen + step + shown) % shown
        this.#moved = true
        this.#mark()
        return true
      }
      if (key === 'Tab' && !shiftKey) {
        this.#take()
        return true
      }
      if (key === 'Escape') {
        this.#offer()
        return true
      }
    }
    if (key !== 'Enter') return false
    const likely = shown > 0 ? this.#completed() : undefined
    const text = likely !== undefined && this.#moved ? likely : this.input.value
    this.#typing = false
    this.#offer()
    this.setup.enter(text, likely)
    return true
  }
}
