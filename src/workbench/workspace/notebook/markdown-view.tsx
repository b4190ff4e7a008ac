/*
 * Turns the source of a note into React elements. `parseMarkdown` yields a list of blocks, `Block`
 * picks the element for each, and `inline` and `Run` call each other for the text inside, as deep
 * as it is nested.
 */
import { memo, useMemo, type ReactNode } from 'react'
import { CodeBlock } from '../../ui/code-block'
import { cn } from '../../ui/cn'
import { parseMarkdown, type Inline, type InlineRun, type MarkdownBlock } from './parse-markdown'

/** A note as it reads. Everything in it is drawn as text, and nothing is ever taken for markup. */
export const MarkdownView = memo(function MarkdownView({
  source,
  className,
}: {
  source: string
  className?: string
}) {
  // Parsed again only when the source changes, not when the parent renders. The blocks hold no
  // state, so their index will do as a key.
  const blocks = useMemo(() => parseMarkdown(source), [source])
  return (
    <div
      className={cn(
        'flex max-w-180 flex-col gap-2.5 leading-5 wrap-anywhere select-text',
        className,
      )}
    >
      {blocks.length === 0 && <p className="text-fg-3">Empty note</p>}
      {blocks.map((block, index) => (
        <Block key={index} block={block} />
      ))}
    </div>
  )
})

/**
 * Looked up by level less one: level 2 takes the second entry. Deeper levels than three fall back
 * to the muted look given in `Block`.
 */
const headings = [
  'pt-1 text-20 leading-7 font-semibold',
  'pt-1 text-15 leading-6 font-semibold',
  'font-semibold',
]

function Block({ block }: { block: MarkdownBlock }): ReactNode {
  switch (block.kind) {
    case 'heading': {
      // The cast only satisfies the type checker; a level of 3 still draws an `h3`.
      const Heading = `h${block.level}` as 'h1'
      return (
        <Heading className={headings[block.level - 1] ?? 'font-semibold text-fg-2'}>
          {inline(block.content)}
        </Heading>
      )
    }
    case 'p':
      return <p>{inline(block.content)}</p>
    case 'quote':
      return (
        <blockquote className="border-l-2 border-line-strong pl-3 text-fg-2">
          {inline(block.content)}
        </blockquote>
      )
    case 'ul':
    case 'ol': {
      // The kind is itself the name of the tag.
      const List = block.kind
      return (
        <List className={cn('pl-5', List === 'ul' ? 'list-disc' : 'list-decimal')}>
          {block.items.map((item, index) => (
            <li key={index} className="marker:text-fg-3">
              {inline(item)}
            </li>
          ))}
        </List>
      )
    }
    case 'code':
      return (
        <CodeBlock className="overflow-x-auto wrap-normal whitespace-pre">{block.text}</CodeBlock>
      )
    case 'hr':
      return <hr className="border-line" />
  }
}

function inline(content: Inline): ReactNode {
  // Italics within bold pass through here twice: `strong` hands its content back, then `em` does.
  // The descent ends at `text` and `code`, which hold plain strings.
  return content.map((run, index) => <Run key={index} run={run} />)
}

function Run({ run }: { run: InlineRun }): ReactNode {
  switch (run.kind) {
    case 'text':
      return run.text
    case 'code':
      return <code className="rounded-xs bg-control px-1 font-mono text-12">{run.text}</code>
    case 'strong':
      return <strong className="font-semibold">{inline(run.content)}</strong>
    case 'em':
      return <em className="italic">{inline(run.content)}</em>
    case 'link':
      return (
        <a
          href={run.href}
          target="_blank"
          rel="noreferrer noopener"
          className="text-accent-text underline underline-offset-2"
        >
          {inline(run.content)}
        </a>
      )
  }
}
