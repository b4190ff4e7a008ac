import { EllipsisVertical, FilePlus, FileText, Copy, Trash2 } from 'lucide-react'
import { useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { useSearchTab } from '../../store/opensearch/use-os-store'
import { IconButton } from '../../ui/icon-button'
import { MenuSeparator } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { copyPage, deleteHit, deleteMatching, openHit, openNewDocument } from './document-actions'
import { keyOfHit } from './search-pages'
import { tabOf } from './search-tab'

export function DocumentActionsMenu({ tabId }: { tabId: string }) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Document actions">
          <EllipsisVertical />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Document actions" side="top" align="end" className="w-64">
        <Actions tabId={tabId} />
      </MenuContent>
    </Popover>
  )
}

function Actions({ tabId }: { tabId: string }) {
  const { result, selected, running } = useSearchTab(tabId)
  const { canWrite, reason } = useOsWriteAccess()
  const hit = result?.hits.find((hit) => keyOfHit(hit) === selected)
  const hasHits = result !== null && result.hits.length > 0
  const isOneIndex = !/[*,]/.test(tabOf(tabId)?.osIndex ?? '*')
  return (
    <>
      <MenuItem
        icon={<FileText />}
        label={canWrite ? 'Edit document…' : 'View document…'}
        disabled={!hit}
        onClick={() => hit && openHit(tabId, hit)}
      />
      <MenuItem
        icon={<FilePlus />}
        label="New document…"
        disabled={!canWrite || !isOneIndex}
        {...(!isOneIndex && { title: 'Search a single index to add a document to it' })}
        onClick={() => openNewDocument(tabId)}
      />
      <MenuItem
        icon={<Trash2 />}
        tone="danger"
        label="Delete document"
        disabled={!canWrite || !hit}
        onClick={() => hit && void deleteHit(tabId, hit)}
      />
      <MenuItem
        icon={<Trash2 />}
        tone="danger"
        label="Delete matching documents…"
        disabled={!canWrite || !result || running}
        onClick={() => void deleteMatching(tabId)}
      />
      {reason !== null && <p className="py-1 pr-2 pl-6.5 text-12 text-fg-2">{reason}</p>}
      <MenuSeparator />
      <MenuItem
        icon={<Copy />}
        label="Copy page as JSON"
        disabled={!hasHits}
        onClick={() => void copyPage(tabId, 'JSON')}
      />
      <MenuItem
        icon={<Copy />}
        label="Copy page as CSV"
        disabled={!hasHits}
        onClick={() => void copyPage(tabId, 'CSV')}
      />
    </>
  )
}
