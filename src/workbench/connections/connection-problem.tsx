// Shows why a connection failed and what helps: in the form, on the home screen and in the top bar.

import { ChevronDown, ChevronRight, CircleAlert, TriangleAlert } from 'lucide-react'
import { useId, useState } from 'react'
import type {
  ConnectDiagnosisSchema,
  ConnectStageSchema,
} from '../../shared/connections/connect-test'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { CodeBlock } from '../ui/code-block'
import { CopyButton } from '../ui/copy-button'
import type { DiagnosisField } from './field-element-id'
import { fieldWord } from './field-label'
import { problemText } from './problem-text'

/**
 * Only the diagnosis and the engine must be given, and the engine may be undefined.
 */
export interface ConnectionProblemProps {
  diagnosis: ConnectDiagnosisSchema
  engine: ConnectionEngine | undefined
  /**
   * Without this handler there is no button for checking the field, even if the diagnosis names
   * one.
   */
  onFocusField?: ((field: DiagnosisField) => void) | undefined
  stages?: readonly ConnectStageSchema[] | undefined // go into the copied text
  tone?: 'danger' | 'warning' // a warning: it works, but deserves a note
  className?: string
}

/**
 * Lays out the diagnosis from the plain to the technical: title, detail, fixes, then the raw text
 * on request. The copied text is made from the diagnosis and the stages, whether or not the
 * details are open.
 */
export function ConnectionProblem({
  diagnosis,
  engine,
  onFocusField,
  stages,
  tone = 'danger',
  className,
}: ConnectionProblemProps) {
  // The field may be missing, and then the Details button comes first in its row. The fixes serve
  // as their own keys in the list, so no two of them should read the same.
  const { title, detail, fixes, field, raw } = diagnosis
  // Closed at first. The state belongs to the component and not to the diagnosis, so it stays open
  // if another diagnosis arrives in the same place.
  const [showsRaw, setShowsRaw] = useState(false)
  // Ties the Details button to the block it opens. A fixed id would clash as soon as two problems
  // are on the page at once.
  const rawId = useId()
  // The tone selects the icon, its colour and the background. The role stays "alert" for a warning
  // too, so both are announced.
  const Icon = tone === 'danger' ? CircleAlert : TriangleAlert
  return (
    <div
      role="alert"
      className={cn(
        'flex gap-2 rounded-md px-3.5 pt-3 pb-3.5 text-13 select-text',
        tone === 'danger' ? 'bg-box-danger' : 'bg-box-warning',
        className,
      )}
    >
      <Icon
        className={cn('mt-0.5', tone === 'danger' ? 'text-danger-text' : 'text-warning-text')}
      />
      <div className="flex min-w-0 flex-1 flex-col wrap-anywhere">
        <h3 className="font-semibold">{title}</h3>
        <p className="mt-1 text-fg-2">{detail}</p>
        {fixes.length > 0 && (
          <ul className="mt-2 list-disc pl-3 leading-5 marker:text-fg-3">
            {fixes.map((fix) => (
              <li key={fix}>{fix}</li>
            ))}
          </ul>
        )}
        <div className="mt-3 flex flex-wrap items-center gap-1">
          {field && onFocusField && (
            <Button type="button" size="sm" onClick={() => onFocusField(field)}>
              Check {fieldWord(field, engine)}
            </Button>
          )}
          <Button
            type="button"
            variant="ghost"
            size="sm"
            className="first:-ml-2.5" // its words in line with those above
            aria-expanded={showsRaw}
            aria-controls={rawId}
            onClick={() => setShowsRaw(!showsRaw)}
          >
            {showsRaw ? <ChevronDown className="size-3" /> : <ChevronRight className="size-3" />}
            Details
          </Button>
          <CopyButton text={problemText(diagnosis, stages)} label="Copy the problem" />
        </div>
        {showsRaw && (
          <CodeBlock id={rawId} className="mt-2.5 bg-background/55">
            {raw}
          </CodeBlock>
        )}
      </div>
    </div>
  )
}
