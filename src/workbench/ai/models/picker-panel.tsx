/*
 * Joins search, vendor tabs, model list and footer into the open picker and handles its keys.
 * Settings, loaded models and the view state go into one memo that yields the rows and tabs; from
 * these rows come the highlight and the digits. Changes of search, tab or filter reset the
 * highlight and scroll up, while a fold keeps both. Choosing a model closes the panel, but marking
 * a favourite does not.
 */
import { Eye } from 'lucide-react'
import { useId, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { latinLetter } from '../../../shared/keymap/latin-letter'
import { selectTabIndex } from '../../../shared/keymap/match-chord'
import { toggled } from '../../base/toggled'
import { useModelList, useModelLists } from './model-lists'
import { useSession } from '../../store/use-session'
import { arrowTarget } from '../../ui/arrow-target'
import { Button } from '../../ui/button'
import { Hint } from '../../ui/hint'
import { SidebarSearch } from '../../ui/sidebar-search'
import { chooseModel, toggleFavorite } from './choose-model'
import { currentModel, isAgent } from './current-model'
import { NoModels } from './no-models'
import { PickerFooter } from './picker-footer'
import {
  buildPickerItems,
  isSelectable,
  railVendors,
  START_TAB,
  type PickerItem,
  type SelectableItem,
} from './picker-items'
import { PickerList, type PickerListHandle } from './picker-list'
import { PickerRow } from './picker-row'
import { VendorRail } from './vendor-rail'

export interface PickerPanelProps {
  hasImages: boolean // some wait to be sent, so the model should read them
  onClose: () => void
}

const DIGITS = 9 // Mod+1 to Mod+9 choose the first models of the list

/** The content of the open model picker. Its search and tab start anew at each opening. */
export function PickerPanel({ hasImages, onClose }: PickerPanelProps) {
  const settings = useSession((session) => session.settings)
  const { aiProvider: provider, aiFavoriteModels: favorites, aiRecentModels: recents } = settings
  const list = useModelList()
  const isLoading = useModelLists((lists) => lists.isLoading)
  const isOpenRouter = provider === 'openrouter'
  // Initial values only: images that are added while the panel is open do not turn the filter on.
  // It starts on only for OpenRouter, the one provider with a button to turn it off.
  const [view, setView] = useState({
    visionOnly: hasImages && isOpenRouter,
    query: '',
    tab: START_TAB,
    openGroups: new Set() as ReadonlySet<string>,
  })
  // A key and not an item, because the items are built anew whenever their input changes.
  const [pointedKey, setPointedKey] = useState<string>()
  const [now] = useState(Date.now) // ages stay as they are while one reads them
  // Ties the search field to the list and to the highlighted row for screen readers; the row ids
  // are made from it and the item keys.
  const id = useId()
  const search = useRef<HTMLInputElement>(null)
  const rows = useRef<PickerListHandle>(null)

  // Rows and tabs come from the same input, so they agree on the filter. The fixed now keeps the
  // clock from rebuilding them.
  const { items, vendors, currentId } = useMemo(() => {
    const { models = [], updateRequired } = list ?? {}
    const currentId = currentModel(settings, models)?.id ?? ''
    const shown = { ...view, provider, models, updateRequired, favorites, recents, currentId, now }
    return { items: buildPickerItems(shown), vendors: railVendors(shown), currentId }
  }, [settings, provider, favorites, recents, list, view, now])
  const isSearching = view.query.trim() !== ''
  // Headings, folds and updates have no id, and undefined never equals the current id, which is a
  // string.
  const isCurrent = (item: PickerItem) => idOf(item) === currentId
  const selectable = items.filter(isSelectable)
  // Counts models only, so headings and folds use up no digit. The first gets 1; an item that is
  // not among them has index -1, and -1 + 1 = 0 becomes undefined, which shows no key.
  const quickest = items.filter(({ kind }) => kind === 'model').slice(0, DIGITS)
  // The item last pointed at wins while it is still there. Otherwise it is the current model or,
  // in a search, the first result, so Enter takes the top match. It is undefined only if nothing
  // can be selected.
  const highlighted =
    selectable.find(({ key }) => key === pointedKey) ??
    (isSearching ? undefined : selectable.find(isCurrent)) ??
    selectable[0]

  // For changes that make a different list: an old highlight or scroll offset would have no
  // meaning there.
  function show(changed: Partial<typeof view>): void {
    setView({ ...view, ...changed })
    setPointedKey(undefined)
    rows.current?.scrollToTop()
  }

  function activate(item: SelectableItem): void {
    if (item.kind === 'legacy') {
      // Does not go through show, which would scroll away from the fold. The highlight is put on
      // the toggle, so Enter can close it again.
      setView({ ...view, openGroups: toggled(view.openGroups, item.group) })
      setPointedKey(item.key)
      return
    }
    // A typed id is chosen just like a listed one.
    chooseModel(item.kind === 'typed' ? item.id : item.model.id)
    onClose()
  }

  /** Handles the shortcuts of the panel, wherever in it the focus is. */
  function obeyShortcut(event: KeyboardEvent): void {
    // Used as an index from 0, so the row marked 1 is quickest[0].
    const digit = selectTabIndex(event.nativeEvent)
    const hasOnlyMod = (event.metaKey || event.ctrlKey) && !event.shiftKey && !event.altKey
    if (digit !== undefined) {
      const item = quickest[digit]
      // A digit without a row does nothing here, but the event is still cancelled below. The check
      // also narrows the type for activate.
      if (item && isSelectable(item)) activate(item)
    } else if (isOpenRouter && hasOnlyMod && latinLetter(event.nativeEvent) === 'd') {
      // Acts on the highlighted row, wherever the focus is. A typed id or a fold has no star, so
      // nothing happens.
      if (highlighted?.kind === 'model') toggleFavorite(highlighted.model.id)
    } else return
    event.preventDefault() // the window has commands of its own for some of these keys
  }

  function moveOrActivate(event: KeyboardEvent): void {
    // While an input method composes text, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing || !highlighted) return
    const isOnButton = (event.target as Element).closest('button') !== null
    // On a focused button, such as the image filter, Enter must press that button and not choose a
    // model. The arrows still move the highlight from there.
    if (event.key === 'Enter' && !isOnButton) activate(highlighted)
    else if (event.key === 'ArrowUp' || event.key === 'ArrowDown') {
      const position = selectable.indexOf(highlighted)
      const next = arrowTarget(event.key, ['ArrowUp', 'ArrowDown'], position, selectable.length)
      // If arrowTarget gives no position, the first item is taken. It exists, since highlighted is
      // one of the selectable items.
      const { key } = selectable[next ?? 0]!
      setPointedKey(key)
      // Needed because the row may be out of sight and so not in the page.
      rows.current?.reveal(key)
    } else return
    event.preventDefault()
  }

  // Two key handlers are nested: shortcuts work in the whole panel, but arrows and Enter only
  // outside the vendor rail, so focus in the rail does not move the list. Events bubble from the
  // inner handler to the outer one.
  return (
    <div className="flex min-h-0 flex-1" onKeyDown={obeyShortcut}>
      {isOpenRouter && (
        <VendorRail
          vendors={vendors}
          active={view.tab}
          isSearching={isSearching}
          onSelect={(tab) => show({ tab, query: '' })}
          onClicked={() => search.current?.focus()}
        />
      )}
      <div className="flex min-w-0 flex-1 flex-col" onKeyDown={moveOrActivate}>
        <div className="flex shrink-0 items-center gap-1 p-2 pb-1">
          <SidebarSearch
            inputRef={search}
            value={view.query}
            placeholder={isOpenRouter ? 'Search models' : 'Search or type a model name'}
            ariaLabel="Search models"
            combobox={{ listId: id, activeId: highlighted && `${id}-${highlighted.key}` }}
            onChange={(query) => show({ query })}
          />
          {hasImages && isOpenRouter && (
            <Button
              type="button"
              variant="ghost"
              size="pill"
              aria-label="Only models that accept images"
              aria-pressed={view.visionOnly}
              onClick={() => show({ visionOnly: !view.visionOnly })}
            >
              <Eye /> Images
            </Button>
          )}
        </div>
        {items.length === 0 && (
          <NoModels provider={provider} list={list} isLoading={isLoading} query={view.query} />
        )}
        <PickerList
          ref={rows}
          id={id}
          items={items}
          startAt={highlighted?.key}
          isCompact={isAgent(provider)}
        >
          {(item, heightPx) => (
            <PickerRow
              key={item.key}
              id={`${id}-${item.key}`}
              item={item}
              heightPx={heightPx}
              provider={provider}
              isHighlighted={item === highlighted}
              isCurrent={isCurrent(item)}
              isFavorite={favorites.includes(idOf(item) ?? '')}
              digit={quickest.indexOf(item) + 1 || undefined}
              now={now}
              onPoint={setPointedKey}
              onActivate={activate}
            />
          )}
        </PickerList>
        {items.length > 0 && list?.error && list.models.length === 0 && (
          <Hint className="px-3.5 py-2">{list.error} Type a model id to use it.</Hint>
        )}
        <PickerFooter list={list} now={now} />
      </div>
    </div>
  )
}

/**
 * The id that choosing the item would set, or undefined for rows that choose no model.
 */
function idOf(item: PickerItem): string | undefined {
  if (item.kind === 'typed') return item.id
  return item.kind === 'model' ? item.model.id : undefined
}
