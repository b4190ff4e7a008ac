import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import {
  planTimeText,
  isBadEstimate,
  longestStepMs,
  stepRows,
  stepTimeMs,
  type PlanNode,
} from '../../store/plans/plan-node'

const HOT_PERCENT = 50

/** The steps of a plan, each above those that feed it. The slow ones catch the eye. */
export function PlanTree({ root }: { root: PlanNode }) {
  return (
    <ul>
      <Step node={root} longestMs={longestStepMs(root)} />
    </ul>
  )
}

function Step({ node, longestMs }: { node: PlanNode; longestMs: number }) {
  const [isExpanded, setExpanded] = useState(true)
  const { 'Node Type': title, 'Relation Name': relation, 'Index Name': index, Plans = [] } = node
  const timeMs = stepTimeMs(node)
  const heat = timeMs && longestMs ? Math.min(100, (timeMs / longestMs) * 100) : 0
  const isHot = heat >= HOT_PERCENT
  return (
    <li>
      <div
        className={cn(
          'relative mb-1 overflow-hidden rounded-sm border border-transparent py-1.5 pr-2.5 pl-3',
          isHot ? 'border-danger/30 bg-box-danger' : 'bg-control',
        )}
      >
        <span
          aria-hidden
          className="absolute inset-y-0 left-0 w-0.75 bg-danger"
          style={{ opacity: 0.2 + (0.8 * heat) / 100 }}
        />
        <div className="flex items-baseline gap-1.5">
          {Plans.length > 0 && (
            <Button
              type="button"
              variant="ghost"
              size="icon-xs"
              aria-label={isExpanded ? 'Collapse' : 'Expand'}
              aria-expanded={isExpanded}
              className="-my-1 -ml-1 shrink-0 self-center"
              onClick={() => setExpanded(!isExpanded)}
            >
              {isExpanded ? <ChevronDown /> : <ChevronRight />}
            </Button>
          )}
          <span className="min-w-0 font-mono text-12 wrap-anywhere select-text">
            <span className="font-semibold">{String(title ?? '')}</span>
            {relation && <span className="text-fg-2"> on {relation}</span>}
            {index && <span className="text-fg-2"> using {index}</span>}
          </span>
          {timeMs !== undefined && (
            <span className="ml-auto shrink-0 pl-3 font-mono text-12 tabular-nums">
              {planTimeText(timeMs)}
            </span>
          )}
        </div>
        <Details node={node} />
      </div>
      {isExpanded && Plans.length > 0 && (
        <ul className="ml-2 border-l border-line pl-1.75">
          {Plans.map((child, position) => (
            <Step key={position} node={child} longestMs={longestMs} />
          ))}
        </ul>
      )}
    </li>
  )
}

function Details({ node }: { node: PlanNode }) {
  const { planned, actual, misestimate } = stepRows(node)
  const { 'Shared Hit Blocks': hits, 'Shared Read Blocks': reads = 0, 'Total Cost': cost } = node
  return (
    <div className="mt-0.5 flex flex-wrap gap-x-4 font-mono text-11 text-fg-2 tabular-nums select-text">
      <Detail label="rows planned">{planned.toLocaleString()}</Detail>
      {actual !== undefined && <Detail label="rows actual">{actual.toLocaleString()}</Detail>}
      {misestimate !== undefined && (
        <Detail label="misestimate" isBad={isBadEstimate(misestimate)}>
          ×{misestimate.toFixed(misestimate >= 1 ? 1 : 2)}
        </Detail>
      )}
      {typeof hits === 'number' && <Detail label="hit">{hits.toLocaleString()}</Detail>}
      {reads > 0 && (
        <Detail label="read" isBad>
          {reads.toLocaleString()}
        </Detail>
      )}
      {typeof cost === 'number' && (
        <Detail label="cost">{Math.round(cost).toLocaleString()}</Detail>
      )}
    </div>
  )
}

function Detail({
  label,
  isBad = false,
  children,
}: {
  label: string
  isBad?: boolean
  children: ReactNode
}) {
  return (
    <span className={cn(isBad && 'text-danger-text')}>
      {label} <span className={cn(!isBad && 'text-fg')}>{children}</span>
    </span>
  )
}
