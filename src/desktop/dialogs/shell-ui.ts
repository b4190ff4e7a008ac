// Our side of the script that draws the menu bar and the questions. The script forgets everything when
// a page loads, so whatever is on the screen is kept here and told again; a question is over only when
// the user answered it, or when there is no window left to answer in.
import { basename, dirname, isAbsolute } from 'node:path'
import { errorText } from '../../shared/errors/error-text'
import type {
  MessageQuestion,
  OpenFileQuestion,
  SaveFileQuestion,
} from '../../shared/shell/questions'
import type {
  FromShellUi,
  ShellUiRequests,
  ShownMenu,
  ShownTheme,
  ToShellUi,
} from '../../shared/shell/ui-messages'
import type { ShellDialogs } from '../desktop-shell'
import type { MenuBar, MenuItem } from '../menu'
import { shellLog } from '../shell-log'
import type { dialogFolders } from './dialog-folders'
import type { RecentFolders } from './recent-folders'

export interface ShellUiSetup {
  readonly folders: ReturnType<typeof dialogFolders>
  readonly recentFolders: RecentFolders
  readonly documentsFolder: () => string
  /**
   * Asked anew at each `ready`, to tell the script whether it stands in a loaded page or an empty
   * one.
   */
  readonly showsWorkbench: () => boolean
  /** Makes sure that there is a page to show questions in, and that its script is told about them. */
  readonly needPage: () => Promise<void>
  readonly tell: (message: ToShellUi) => void
  /** No question is open any more. */
  readonly idle: () => void
  readonly chooseMenuItem: (item: MenuItem) => void
}

/**
 * The messages that put a question to the user. Each has an id, by which its answer finds the way
 * back.
 */
type AskMessage = Extract<ToShellUi, { type: 'ask' | 'choose-open' | 'choose-save' }>

/**
 * A question that waits for the user. The message is kept whole so that it can be told again
 * unchanged to the next page; `answer` and `dismiss` both settle the promise that the asker holds.
 */
interface OpenQuestion {
  readonly message: AskMessage
  readonly answer: (answer: { button: number } | { paths: readonly string[] }) => void
  readonly dismiss: () => void
}

const TEXT_ROLES = ['undo', 'redo', 'cut', 'copy', 'paste', 'delete', 'selectAll']

/**
 * Holds the menu, the theme and the open questions, and tells them to the script through
 * `setup.tell`. What the script says comes back through `receive`. A question enters the map in
 * `#open` and leaves it in `#close`, `dismissAll` or `forgetQuestions`; only the last of these
 * leaves its promise unsettled.
 */
export class ShellUi implements ShellDialogs {
  #menu: MenuBar = []
  #theme: ShownTheme | undefined
  /**
   * While this is false, menus and questions are merely kept; `#tellEverything` sends them once
   * the script is ready.
   */
  #ready = false
  /**
   * One count for all kinds of questions. Ids are not used again, so a late answer can't close a
   * newer question.
   */
  #lastId = 0
  readonly #questions = new Map<number, OpenQuestion>()

  constructor(private readonly setup: ShellUiSetup) {}

  showMenu(menu: MenuBar): void {
    this.#menu = menu
    if (this.#ready) this.setup.tell({ type: 'menu-bar', menus: menu.map(shownMenu) })
  }

  /** The page is going, and its script with it; the next one says when it is ready. */
  forgetPage(): void {
    this.#ready = false
  }

  ask(question: MessageQuestion): Promise<number> {
    return new Promise((resolve) => {
      this.#open({
        message: { type: 'ask', id: ++this.#lastId, question },
        // An answer of the wrong kind, paths instead of a button, counts as a dismissal.
        answer: (answer) => resolve('button' in answer ? answer.button : question.dismissButton),
        dismiss: () => resolve(question.dismissButton),
      })
    })
  }

  async tellError(title: string, text: string): Promise<void> {
    const buttons = { buttons: ['OK'], defaultButton: 0, dismissButton: 0 }
    await this.ask({ kind: 'error', title, text, ...buttons })
  }

  async chooseOpen(question: OpenFileQuestion): Promise<string[]> {
    const folder = question.startIn ?? this.#startFolder()
    const paths = await this.#choose({ type: 'choose-open', id: ++this.#lastId, question, folder })
    return [...paths]
  }

  async chooseSave(question: SaveFileQuestion): Promise<string | undefined> {
    const { suggestedPath } = question
    // An absolute suggestion brings its own folder: `/data/copy.db` starts in `/data` with the
    // name `copy.db`. For a bare name the dialog starts where the last file was chosen.
    const folder = isAbsolute(suggestedPath) ? dirname(suggestedPath) : this.#startFolder()
    const name = basename(suggestedPath)
    const id = ++this.#lastId
    // A dismissed dialog gives no paths, so `path` is undefined, which tells the caller that no
    // place was chosen.
    const [path] = await this.#choose({ type: 'choose-save', id, question, folder, name })
    return path
  }

  /** Nobody can answer any more. */
  dismissAll(): void {
    // Copied and cleared before the first is dismissed, so a late answer finds nothing. `idle` is
    // not called on this way.
    const open = [...this.#questions.values()]
    this.#questions.clear()
    for (const { dismiss } of open) dismiss()
  }

  /** Leaves the open questions without an answer, because the application ends. */
  forgetQuestions(): void {
    this.#questions.clear()
  }

  receive(text: string): void {
    const message = JSON.parse(text) as FromShellUi
    switch (message.type) {
      case 'ready':
        return this.#tellEverything()
      case 'theme':
        this.#theme = message.theme
        return
      case 'menu-chosen': {
        // The script names an item by its positions, which hold because `shownMenu` keeps the
        // order and the separators. Positions that lead nowhere are ignored.
        const item = this.#menu[message.menu]?.items[message.item]
        if (item) this.setup.chooseMenuItem(item)
        return
      }
      case 'answer':
        return this.#close(message.id, { button: message.button })
      case 'chosen-files':
        return this.#close(message.id, { paths: message.paths })
      case 'request':
        // Not awaited, so a slow disk doesn't hold up other messages; replies may come in another
        // order than the requests.
        void this.#answerRequest(message)
        return
    }
  }

  #startFolder(): string {
    // The documents folder serves until a file has been chosen for the first time.
    return this.setup.recentFolders.list()[0] ?? this.setup.documentsFolder()
  }

  async #choose(message: AskMessage): Promise<readonly string[]> {
    const paths = await new Promise<readonly string[]>((resolve) => {
      this.#open({
        message,
        answer: (answer) => resolve('paths' in answer ? answer.paths : []),
        dismiss: () => resolve([]),
      })
    })
    // Several files from one dialog count once, by the folder of the first. A dismissed dialog
    // leaves the list as it was.
    if (paths[0] !== undefined) this.setup.recentFolders.remember(dirname(paths[0]))
    return paths
  }

  #open(question: OpenQuestion): void {
    // Kept before anything is told: if the page has yet to come, its `ready` finds the question
    // here. The page is asked for even when the script is ready.
    this.#questions.set(question.message.id, question)
    if (this.#ready) this.setup.tell(question.message)
    this.setup.needPage().catch((error: unknown) => {
      shellLog.error('[ketrel] a question could not be shown:', error)
      // Without a page nobody can answer the other questions either, so all of them are dismissed,
      // not just this one.
      this.dismissAll()
    })
  }

  #close(id: number, answer: Parameters<OpenQuestion['answer']>[0]): void {
    const question = this.#questions.get(id)
    if (!question) return
    // Removed before it is answered, so a second answer to the same id does nothing. The asker's
    // code after its `await` runs later than `idle` below, so a follow-up question opens after
    // that call.
    this.#questions.delete(id)
    question.answer(answer)
    if (this.#questions.size === 0) this.setup.idle()
  }

  #tellEverything(): void {
    // Set first, so that whatever changes from now on is told at once. The script then hears of
    // the page, the menu and the open questions, these in the order in which they were asked.
    this.#ready = true
    const loaded = this.setup.showsWorkbench()
    const page = loaded
      ? { state: 'loaded' as const }
      : { state: 'empty' as const, theme: this.#theme }
    this.setup.tell({ type: 'page', page })
    this.setup.tell({ type: 'menu-bar', menus: this.#menu.map(shownMenu) })
    for (const { message } of this.#questions.values()) this.setup.tell(message)
  }

  async #answerRequest(message: Extract<FromShellUi, { type: 'request' }>): Promise<void> {
    const { request, name, params } = message
    // The request's name picks the function. It is called without its object, so the functions in
    // `folders` can't rely on `this`.
    const answer = this.setup.folders[name] as (
      params: ShellUiRequests[typeof name]['params'],
    ) => Promise<unknown>
    try {
      this.setup.tell({ type: 'reply', request, reply: await answer(params) })
    } catch (error) {
      // A failure goes back as words under the same request number, so the script isn't left
      // waiting for a reply.
      const words = errorText(error)
      this.setup.tell({ type: 'refusal', request, message: words })
    }
  }
}

function shownMenu({ label, items }: MenuBar[number]): ShownMenu {
  return {
    label,
    items: items.map((item) => {
      // Separators stay in the list, or the positions in `menu-chosen` would point at the wrong
      // items. Other items are built anew without their functions, which can't be sent as a
      // message.
      if (item.kind === 'separator') return item
      // True for a role such as `copy`, false for a command and for roles outside the list.
      const editsText = item.kind === 'role' && TEXT_ROLES.includes(item.role)
      return { kind: 'item', label: item.label, shortcut: item.shortcut, editsText }
    }),
  }
}
