import { CircleAlert, Info, TriangleAlert, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'
import { LongText } from './long-text'

const tones = {
  info: { Icon: Info, box: 'bg-control', icon: 'text-fg-2' },
  warning: { Icon: TriangleAlert, box: 'bg-box-warning', icon: 'text-warning-text' },
  danger: { Icon: CircleAlert, box: 'bg-box-danger', icon: 'text-danger-text' },
}

export interface NoticeProps {
  tone?: keyof typeof tones
  children: ReactNode // put the gist in <strong>
  action?: ReactNode // a `Button` of size xs
  onDismiss?: () => void
  dismissLabel?: string
  className?: string
}

/** Something to know about the view it stands in. A failure is announced at once. */
export function Notice({
  tone = 'info',
  children,
  action,
  onDismiss,
  dismissLabel = 'Dismiss',
  className,
}: NoticeProps) {
  const { Icon, box, icon } = tones[tone]
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={cn('flex items-start gap-2 rounded-sm px-2.5 py-2 text-12/4.5', box, className)}
    >
      <Icon className={cn('mt-0.5', icon)} />
      <div className="min-w-0 flex-1 wrap-anywhere select-text [&_strong]:font-semibold">
        <LongText>{children}</LongText>
      </div>
      {action !== undefined && <div className="-my-0.5 shrink-0">{action}</div>}
      {onDismiss && (
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          aria-label={dismissLabel}
          className="-my-0.5 -mr-1 shrink-0"
          onClick={onDismiss}
        >
          <X />
        </Button>
      )}
    </div>
  )
}
