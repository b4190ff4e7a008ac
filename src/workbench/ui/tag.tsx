import type { ComponentProps } from 'react'
import type { ConnectionTag } from '../../shared/settings/settings-shape'
import { cn } from './cn'

export const TAG_LABEL: Readonly<Record<ConnectionTag, string>> = {
  local: 'Local',
  dev: 'Dev',
  staging: 'Staging',
  prod: 'PROD',
}

const fills = {
  local: 'bg-tag-local',
  dev: 'bg-tag-dev',
  staging: 'bg-tag-staging',
  prod: 'bg-tag-prod',
}

/** The environment of a connection. Any other property is a `Badge`. */
export function Tag({
  tag,
  className,
  ...label
}: Omit<ComponentProps<'span'>, 'children'> & { tag: ConnectionTag }) {
  return (
    <span
      className={cn(
        'inline-flex h-4.5 shrink-0 items-center rounded-pill px-1.75 text-11 font-medium whitespace-nowrap text-white',
        fills[tag],
        className,
      )}
      {...label}
    >
      {TAG_LABEL[tag]}
    </span>
  )
}
