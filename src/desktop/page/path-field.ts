// Where the user types a path. Names that continue it show in grey behind the letters and below them.
import type { PathCompletions } from '../../shared/shell/ui-messages'
import { element, onPress } from './element'
import type { Ground } from './ground'

interface PathFieldSetup {
  readonly complete: (text: string) => Promise<PathCompletions>
  /** `likely` is the text as the field would complete it. */
  readonly enter: (text: string, likely: Promise<string>) => void
}

const MOST_SHOWN = 8
const NO_COMPLETIONS: PathCompletions = { start: 0, names: [] }

export class PathField {
  readonly input = element('input', {
    class: 'input mono',
    'aria-label': 'Folder',
    role: 'combobox',
    spellcheck: 'false',
    'aria-autocomplete': 'list',
    'aria-expanded': 'false',
    'aria-controls': 'completions',
    autocomplete: 'off',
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
  #typing = false // the text is the user's, and not yet entered
  #completions = NO_COMPLETIONS
  #completedText = '' // the text that the completions were found for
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
    this.input.addEventListener('blur', () => this.#offer())
  }

  /** The text is the folder's own, not one that the user is still typing. */
  get isUnchanged(): boolean {
    return this.input.value === this.#folder
  }

  /** The user is on the way to another folder, whose path will replace what was typed. */
  expectFolder(): void {
    this.#typing = false
  }

  show(folder: string): void {
    this.#folder = folder
    if (!this.#typing) this.reset() // or the user was faster than the disk
  }

  /** Back to the path of the open folder. */
  reset(): void {
    const { input } = this
    const isToBeReplaced = input.selectionStart === 0 && input.selectionEnd === input.value.length
    this.#typing = false
    this.#type(this.#folder)
    this.#offer()
    if (isToBeReplaced && this.ground.focused === input) input.select()
  }

  /** Moves the focus here with the text that the user has begun to type elsewhere. */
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
    const found = await this.#completionsOf(this.input.value)
    if (newest === this.#newest) this.#offer(found)
  }

  async #completionsOf(text: string): Promise<PathCompletions> {
    return beginsName(text) ? this.setup.complete(text) : NO_COMPLETIONS
  }

  #offer(completions = NO_COMPLETIONS): void {
    this.#newest++ // an answer on its way would be about another text
    const { start, names } = completions
    this.#completions = completions
    this.#completedText = this.input.value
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
    this.#type(completed(this.input.value, this.#completions, index))
  }

  /** Returns the text with its most likely completion, and asks the disk for that if need be. */
  async #likely(): Promise<string> {
    const text = this.input.value
    return text === this.#completedText
      ? completed(text, this.#completions, this.#chosen)
      : completed(text, await this.#completionsOf(text), 0)
  }

  #hearKey({ key, shiftKey }: KeyboardEvent): boolean {
    const text = this.input.value
    const isAnswered = text === this.#completedText
    const shown = isAnswered ? this.#names.childElementCount : 0
    const step = { ArrowDown: 1, ArrowUp: -1 }[key]
    const isTab = key === 'Tab' && !shiftKey
    if (step && shown > 0) {
      this.#chosen = (this.#chosen + step + shown) % shown
      this.#moved = true
      this.#mark()
    } else if (isTab && shown > 0) {
      this.#take()
    } else if (isTab && !isAnswered && beginsName(text)) {
      void this.#likely().then((likely) => {
        if (this.#typing && this.input.value === text) this.#type(likely)
      })
    } else if (key === 'Escape' && !this.#names.hidden) {
      this.#offer()
    } else if (key === 'Enter') {
      if (shown > 0 && this.#moved) this.#take()
      const likely = this.#likely()
      this.#typing = false
      this.#offer()
      this.setup.enter(this.input.value, likely)
    } else {
      return false
    }
    return true
  }
}

/** After a separator nothing is begun yet, and Tab leads on as usual. */
function beginsName(text: string): boolean {
  return !/^~?$|[/\\]$/.test(text)
}

function completed(text: string, { start, names }: PathCompletions, index: number): string {
  const name = names[index]
  return name === undefined ? text : text.slice(0, start) + name
}
