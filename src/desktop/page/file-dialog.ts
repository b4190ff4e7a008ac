// The file and folder dialogs: one frame, in which the user opens files, chooses a folder, or says where
// something is saved.
import { latinLetter } from '../../shared/keymap/latin-letter'
import type { FileFilter, OpenFileQuestion, SaveFileQuestion } from '../../shared/shell/questions'
import type { FolderListing, FoundPath } from '../../shared/shell/ui-messages'
import { withEnding } from './arrange-entries'
import { button, element } from './element'
import { FolderView } from './folder-view'
import type { Ground } from './ground'
import { icon, type IconName } from './icon'
import { askMessage, closeButton } from './message-box'
import { PathField } from './path-field'
import { PlacesPanel } from './places'
import { askDisk } from './shell-link'
import { isMac } from './shortcut'
import { Steps } from './steps'

/**
 * The kind stands beside the question so that one test of it narrows both: showHidden, for
 * instance, is read only once the kind is known not to be save.
 */
export type FileTask = { readonly folder: string } & (
  | { readonly kind: OpenFileQuestion['kind']; readonly question: OpenFileQuestion }
  | { readonly kind: 'save'; readonly question: SaveFileQuestion; readonly name: string }
)

/**
 * The star lets each name pass the filter, and withEnding adds no ending for it.
 */
const ALL_FILES: FileFilter = { name: 'All files', extensions: ['*'] }
const MOD = isMac ? '⌘' : 'Ctrl+'

/**
 * Gives at most one answer, a list of paths that is empty when the user cancels. Work that waits
 * for the disk is queued in the steps, so that a press of Enter acts on the folder that an earlier
 * step has opened; a step that fails has its message shown in the dialog, which stays open.
 */
export class FileDialog {
  readonly #name: HTMLInputElement | undefined
  readonly #path: PathField
  readonly #view: FolderView
  readonly #places: PlacesPanel
  readonly #hidden = element('input', { type: 'checkbox' })
  readonly #problem = element('p', { class: 'error', role: 'alert' })
  readonly #main = button({ class: 'btn primary' }, () => this.#pressMain())
  readonly #steps = new Steps(({ message }) => this.#tellProblem(message))
  readonly #layer: HTMLDialogElement
  #listing: FolderListing | undefined
  /**
   * Counts the visits begun. If visit 2 begins while the listing of visit 1 is still on its way,
   * that listing finds 1 where 2 is now the newest, and is dropped.
   */
  #newestVisit = 0
  /**
   * Set only while the question about replacing a file is open, so that it goes away together with
   * the dialog.
   */
  #withdrawQuestion: (() => void) | undefined

  constructor(
    private readonly ground: Ground,
    private readonly task: FileTask,
    private readonly answer: (paths: readonly string[]) => void,
  ) {
    const filters = offeredFilters(task)
    const foldersOnly = task.kind === 'folder'
    this.#hidden.checked = task.kind !== 'save' && task.question.showHidden === true
    this.#name = task.kind === 'save' ? this.#makeNameField(task.name) : undefined
    this.#path = new PathField(ground, {
      // The folder is read anew at each completion, as the user may have moved on since. Saving
      // completes folders only, because the name has its own field.
      complete: (text) =>
        askDisk('complete-path', {
          folder: this.#folder,
          text,
          foldersOnly: foldersOnly || task.kind === 'save',
        }),
      enter: (text, likely) => this.#enterPath(text, likely),
    })
    // Starts with the newest files on top. Without any offered type the filter is undefined, which
    // restricts nothing.
    this.#view = new FolderView(ground, {
      arrangement: {
        foldersOnly,
        showHidden: this.#hidden.checked,
        filter: filters[0],
        sortBy: 'changedAt',
        descending: true,
      },
      several: task.kind === 'files',
      steps: this.#steps,
      selected: () => this.#showSelection(),
      activated: () => this.#enterSelection(),
      leaveFolder: () => this.#goUp(),
      typePath: (start) => this.#path.begin(start),
      // The focus moves at once, while the folder is made when its step comes up.
      named: (name) => {
        this.#focusAnswer()
        this.#steps.add(() => this.#createFolder(name))
      },
    })
    // When the user moves to the files, a half-typed path no longer counts.
    this.#view.place.addEventListener('focusin', () => this.#path.reset())
    this.#places = new PlacesPanel(ground, (folder) =>
      this.#steps.beginAnew(() => this.#visit(folder)),
    )
    // Needs the name field, path, files and places made above, since it puts their elements into
    // the frame.
    this.#layer = this.#build(filters)
    ground.onKey(this.#layer, (event) => this.#hearKey(event))
    ground.floor.append(this.#layer)
    ground.raise(this.#layer, () => this.#close([]))
    // Gives the main button its label and state before the first listing has arrived.
    this.#showSelection()
    this.#focusAnswer()
    void askDisk('places', {}).then((places) => this.#places.show(places))
    this.#steps.add(() => this.#begin())
  }

  /** Takes the dialog away without an answer. */
  withdraw(): void {
    this.#steps.dropWaiting()
    this.#withdrawQuestion?.()
    this.ground.lower(this.#layer)
    this.#layer.remove()
  }

  #close(paths: readonly string[]): void {
    // An answer may come twice, as when a typed path closes the dialog and the confirming step
    // then goes on. The layer is gone after the first, so the second does nothing.
    if (!this.#layer.isConnected) return
    this.withdraw()
    this.answer(paths)
  }

  /**
   * Until the first listing arrives, this is the folder that the dialog was asked to start in.
   */
  get #folder(): string {
    return this.#listing?.path ?? this.task.folder
  }

  #build(filters: readonly FileFilter[]): HTMLDialogElement {
    const { question, kind } = this.task
    const title = question.title ?? 'Save as'
    const hiddenOnes = kind === 'folder' ? 'Hidden folders' : 'Hidden files'
    const mayCreateFolder = kind === 'save' || this.task.question.mayCreateFolder !== false
    this.#hidden.addEventListener('change', () => {
      this.#view.arrange({ showHidden: this.#hidden.checked })
    })
    return element(
      'dialog',
      { class: 'layer', 'aria-label': title },
      element(
        'section',
        { class: 'dialog file-dialog' },
        element(
          'header',
          {},
          closeButton(() => this.#close([])),
          element('h2', {}, title),
          this.#name,
          element(
            'div',
            { class: 'way' },
            this.#path.place,
            tool('arrow-up', `Folder above (${isMac ? '⌥' : 'Alt+'}↑)`, () =>
              this.#steps.add(() => this.#goUp()),
            ),
            mayCreateFolder
              ? tool('folder-plus', `New folder (${MOD}Shift+N)`, () => this.#view.nameFolder())
              : undefined,
          ),
          this.#problem,
        ),
        element('div', { class: 'body' }, this.#places.place, this.#view.place),
        element(
          'footer',
          {},
          filters.length > 1 ? this.#makeTypeField(filters) : undefined,
          element(
            'label',
            { class: 'check', title: `Show ${hiddenOnes.toLowerCase()} (${MOD}H)` },
            this.#hidden,
            hiddenOnes,
          ),
          element('span', { class: 'grow' }),
          button({ class: 'btn' }, () => this.#close([]), 'Cancel'),
          this.#main,
        ),
      ),
    )
  }

  #focusAnswer(): void {
    if (this.#name) selectStem(this.#name)
    else this.#view.focus()
  }

  #makeNameField(value: string): HTMLInputElement {
    const field = element('input', {
      class: 'input mono',
      'aria-label': 'Name',
      spellcheck: 'false',
      autocomplete: 'off',
      value,
    })
    // The name and the chosen row are one answer, so the later one counts.
    this.ground.onTyping(field, () => this.#view.selectNone())
    // Returning true marks Enter as used here; other keys stay with the field.
    this.ground.onKey(field, ({ key }) => {
      if (key === 'Enter') this.#pressMain()
      return key === 'Enter'
    })
    return field
  }

  #makeTypeField(filters: readonly FileFilter[]): HTMLElement {
    const options = filters.map(({ name }) => element('option', {}, name))
    const field = element('select', { class: 'input', 'aria-label': 'File type' }, ...options)
    field.addEventListener('change', () => {
      // The options were made from the same list in the same order, so the index fits both.
      this.#view.arrange({ filter: filters[field.selectedIndex] })
    })
    return field
  }

  /**
   * Returns whether the key was used up here. Pasting is the exception: it moves the focus to the
   * path but returns false, and in a focused input it is left alone.
   */
  #hearKey(event: KeyboardEvent): boolean {
    const mod = isMac ? event.metaKey : event.ctrlKey
    const key = latinLetter(event)
    if (mod && key === 'enter') this.#pressMain()
    else if (mod && key === 'h') this.#hidden.click()
    else if (mod && key === 'l') this.#path.input.select()
    else if (mod && key === 'v' && !(this.ground.focused instanceof HTMLInputElement)) {
      this.#path.input.select() // where the browser then pastes the path that was copied elsewhere
      return false
    } else if (mod && event.shiftKey && key === 'n') this.#view.nameFolder()
    else if (event.altKey && key === 'arrowup') this.#steps.add(() => this.#goUp())
    else return false
    return true
  }

  async #begin(): Promise<void> {
    try {
      await this.#visit(this.task.folder)
    } catch {
      // The folder of the last time may be gone, and a dialog without one would be a dead end.
      const { path: home } = await this.#find('~')
      // Another visit may have succeeded while the home folder was looked up, and the user's
      // choice then stays.
      if (!this.#listing) await this.#visit(home)
      this.#steps.dropWaiting() // these were meant for the folder that is gone
    }
  }

  /** Fails when the folder cannot be read, and stays in the old one. */
  async #visit(folder: string, select?: string): Promise<void> {
    const visit = ++this.#newestVisit
    this.#tellProblem()
    this.#path.expectFolder()
    this.#view.place.ariaBusy = 'true'
    try {
      const listing = await askDisk('list-folder', { folder })
      if (visit !== this.#newestVisit) return
      // Replaced only after the disk has answered, so a visit that fails leaves folder, path and
      // files as they were.
      this.#listing = listing
      this.#path.show(listing.shownPath)
      this.#places.mark(listing.path)
      this.#view.show(listing, select ?? this.#sameNamed(listing))
    } finally {
      // An older visit that ends late must not clear the mark while a newer one still waits.
      if (visit === this.#newestVisit) this.#view.place.ariaBusy = 'false'
    }
  }

  /**
   * Returns the path of the file that saving would replace, so that it is selected before the question
   * comes.
   */
  #sameNamed({ entries }: FolderListing): string | undefined {
    // Compares the whole name exactly. Without a name field the name is undefined, and no entry
    // matches.
    const name = this.#name?.value
    return entries.find((entry) => entry.kind === 'file' && entry.name === name)?.path
  }

  async #goUp(): Promise<void> {
    // Before the first listing both are undefined, and so is the parent where there is none above;
    // then nothing happens.
    const { parent, path } = this.#listing ?? {}
    // With the folder just left selected, Enter in the name would lead back into it.
    const select = this.ground.focused === this.#name ? undefined : path
    if (parent !== undefined) await this.#visit(parent, select)
  }

  async #createFolder(name: string): Promise<void> {
    try {
      await this.#visit((await askDisk('create-folder', { folder: this.#folder, name })).path)
    } catch (error) {
      // Whatever was queued counted on being inside the new folder. It is dropped, and the naming
      // begins again with the same name and the reason it failed.
      this.#steps.dropWaiting()
      this.#view.nameFolder(name, (error as Error).message)
    }
  }

  #showSelection(): void {
    const { kind } = this.task
    const [first, ...others] = this.#view.selection
    // A selected file lends its name to the field, while a selected folder leaves it alone, so a
    // typed name survives a look into other folders.
    if (this.#name && first?.kind === 'file') this.#name.value = first.name
    this.#main.textContent = this.#mainStep(others.length + 1)
    // With nothing selected, saving needs a name that isn't blank and opening needs a file, but a
    // folder dialog can always answer with the folder it shows.
    this.#main.disabled =
      !first && (this.#name ? this.#name.value.trim() === '' : kind !== 'folder')
    this.#main.title = this.#main.disabled
      ? `${this.#name ? 'Type a name' : 'Choose a file'} first`
      : `${this.#main.textContent} (${MOD}Enter)`
  }

  #mainStep(count: number): string {
    const { kind, question } = this.task
    // The test for a folder comes before the label of the question, because the button then leads
    // into that folder and gives no answer yet.
    if (kind === 'save') return this.#opensFolder ? 'Open' : 'Save'
    if (this.#opensFolder) return 'Open'
    if (question.confirmLabel !== undefined) return question.confirmLabel
    if (kind === 'folder') return 'Choose folder'
    return count > 1 ? `Open ${count} files` : 'Open'
  }

  /** Whether the main button opens the selected folder, because files are wanted and may lie inside. */
  get #opensFolder(): boolean {
    return this.task.kind !== 'folder' && this.#view.selection[0]?.kind === 'folder'
  }

  #pressMain(): void {
    // Comes first, so that a folder whose name is still being typed gets its step ahead of the
    // confirmation.
    this.#view.finishNaming()
    this.#steps.add(() => this.#confirm())
  }

  async #confirm(): Promise<void> {
    // A path that was typed without Enter counts too: it is the folder that the user reads.
    if (!this.#path.isUnchanged) await this.#followPath(this.#path.input.value)
    // Looked at only now, because following the path may have changed the selection and with it
    // the button.
    if (this.#main.disabled || !this.#listing) return
    const chosen = this.#view.selection.map(({ path }) => path)
    if (this.#opensFolder) await this.#visit(chosen[0] ?? this.#folder)
    else if (this.#name) await this.#save(this.#name.value)
    else this.#close(chosen.length > 0 ? chosen : [this.#folder])
  }

  /**
   * Goes into a folder even when a folder is wanted, where the main button would give the selected
   * one as the answer.
   */
  async #enterSelection(): Promise<void> {
    const [first] = this.#view.selection
    if (first?.kind === 'folder') await this.#visit(first.path)
    else await this.#confirm()
  }

  /** Follows a typed path. The focus moves at once, so that what is typed next goes to the right field. */
  #enterPath(text: string, likely: Promise<string>): void {
    // Must be read before the focus moves: in a folder dialog it goes to the files, and their
    // focusin resets the path field. Enter on an untouched path chooses the folder on show.
    const choosesFolder = this.task.kind === 'folder' && this.#path.isUnchanged
    this.#focusAnswer()
    this.#steps.add(async () => {
      try {
        if (choosesFolder) this.#close([this.#folder])
        else await this.#followPath(text, likely)
      } catch (error) {
        // Puts the text back to be corrected, and passes the error on so that its message is
        // shown.
        this.#path.begin(text)
        throw error
      }
    })
  }

  async #followPath(text: string, likely?: Promise<string>): Promise<void> {
    const { kind } = this.task
    const typed = await this.#find(text)
    // What was typed counts first, and the likely completion is tried only if nothing is there. If
    // that is missing too, the message below names the completed path.
    const found = typed.kind === 'missing' && likely ? await this.#find(await likely) : typed
    if (found.kind === 'folder') {
      await this.#visit(found.path)
    } else if (this.#name && found.parentExists && !/[/\\]$/.test(text)) {
      // Set before the visit, which selects the file of this name. Typing /data/orders.csv thus
      // shows /data with orders.csv in the name field; /data/new/ ends in a slash, so it can only
      // mean a folder.
      this.#name.value = found.name
      this.#focusAnswer()
      await this.#visit(found.parent)
    } else if (found.kind === 'file' && kind !== 'folder') {
      this.#close([found.path])
    } else {
      const wanted = kind === 'folder' || kind === 'save' ? 'folder' : 'file or folder'
      throw new Error(`There is no ${wanted} ${found.path}. Check the spelling.`)
    }
  }

  async #save(text: string): Promise<void> {
    const typed = await this.#find(text)
    if (typed.kind === 'folder') {
      this.#name?.select() // the text was a folder, and the file's name is still missing
      return this.#visit(typed.path)
    }
    const named = withEnding(text, this.#view.arrangement.filter)
    // The text is tried as it stands before an ending is added. With CSV chosen, orders means the
    // file orders if there is one, and otherwise orders.csv.
    const target = typed.kind === 'file' ? typed : await this.#find(named)
    if (!target.parentExists) {
      throw new Error(`There is no folder ${target.parent}. Check the spelling.`)
    }
    if (target.kind === 'folder') throw new Error(`${target.name} is a folder. Type another name.`)
    if (target.kind === 'missing' || (await this.#mayReplace(target.name)))
      this.#close([target.path])
  }

  /** Looks up what the user typed: a name or a whole path. */
  #find(text: string): Promise<FoundPath> {
    // A relative text is taken from the folder on show at the time of the call, so it matters that
    // earlier visits have ended.
    return askDisk('find-path', { folder: this.#folder, text })
  }

  #mayReplace(name: string): Promise<boolean> {
    return new Promise((resolve) => {
      this.#steps.dropWaiting() // a second Enter would ask again
      const question = {
        title: `Replace ${name}?`,
        text: 'The folder already has a file with this name. The old file will be lost.',
        buttons: ['Cancel', 'Replace'],
        defaultButton: 0,
        dismissButton: 0,
        destructiveButton: 1,
      }
      const answer = (button: number) => {
        this.#withdrawQuestion = undefined
        // Button 1 is Replace. After Cancel, button 0, the save ends without an answer and the
        // dialog stays open for another name.
        resolve(button === 1)
      }
      this.#withdrawQuestion = askMessage(this.ground, question, answer, 'inside')
    })
  }

  /**
   * Without words it clears the last message, as each visit does when it begins.
   */
  #tellProblem(words = ''): void {
    this.#problem.textContent = words
  }
}

function tool(name: IconName, label: string, press: () => void): HTMLButtonElement {
  // The button shows only an icon, so its label serves both as tooltip and as the name that
  // assistive technology reads.
  const attributes = { class: 'btn ghost square', title: label, 'aria-label': label }
  return button(attributes, press, icon(name))
}

/** Everything but the ending, so that typing keeps it. */
function selectStem(field: HTMLInputElement): void {
  // In orders.csv the last dot is at 6, so the first six characters are selected. A dot at 0, as
  // in .orders, or none at all, selects the whole name.
  const dot = field.value.lastIndexOf('.')
  field.focus()
  field.setSelectionRange(0, dot > 0 ? dot : field.value.length)
}

function offeredFilters({ kind, question }: FileTask): readonly FileFilter[] {
  const { filters = [] } = question
  const offersAll = filters.some(({ extensions }) => extensions.includes('*'))
  // A question for CSV alone becomes CSV and All files, and two entries are enough for the type
  // field to appear. Saving gets no such addition, since the chosen type supplies the ending.
  return kind === 'save' || filters.length === 0 || offersAll ? filters : [...filters, ALL_FILES]
}
