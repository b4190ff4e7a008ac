// What a check found. A large database can have thousands of findings, of which only the first are drawn.

import { useState } from 'react'
import { Button } from '../../ui/button'
import { FindingRow } from './finding-row'
import type { HealthFinding, HealthFix } from './health-result'

const MOST_AT_ONCE = 50

export interface FindingListProps {
  findings: readonly HealthFinding[]
  onFix?: ((fix: HealthFix) => void) | undefined // without it no fix is offered
}

export function FindingList({ findings, onFix }: FindingListProps) {
  const [shown, setShown] = useState(MOST_AT_ONCE)
  const left = findings.length - shown
  if (findings.length === 0) return null
  return (
    <>
      <ul className="divide-y divide-line-soft">
        {findings.slice(0, shown).map((finding) => (
          <FindingRow key={finding.id} finding={finding} onFix={onFix} />
        ))}
      </ul>
      {left > 0 && (
        <Button
          type="button"
          size="sm"
          variant="ghost"
          className="self-start"
          onClick={() => setShown(shown + MOST_AT_ONCE)}
        >
          Show {Math.min(left, MOST_AT_ONCE)} of {left.toLocaleString('en-US')} more
        </Button>
      )}
    </>
  )
}
