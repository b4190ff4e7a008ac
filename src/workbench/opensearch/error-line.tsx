import { useShownError } from '../store/presentation/use-shown-error'

/** Shows why the content below could not be read or changed, in the words of the cluster. */
export function ErrorLine({ children }: { children: string | null }) {
  const shown = useShownError()
  if (children === null) return null
  return (
    <p
      role="alert"
      className="max-h-24 shrink-0 overflow-y-auto bg-box-danger px-4 py-1.5 font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap text-danger-text select-text"
    >
      {shown(children)}
    </p>
  )
}
