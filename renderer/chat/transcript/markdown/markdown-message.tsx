import { drawMarkdown, memo } from '#platform/page/index.ts'
import { copyableViews, messageViews } from './message-views.tsx'
import { type MarkdownPart, readMarkdown } from './read-markdown.ts'

export interface MarkdownMessageProps {
  readonly content: string
  readonly className?: string
  /** More text is on its way. */
  readonly streaming?: boolean
  /** Code can be copied. */
  readonly copyableCode?: boolean
}

/** A text that a model has written. Whatever it holds, it is shown, and nothing in it runs or loads. */
export const MarkdownMessage = memo(
  ({ content, className, streaming = false, copyableCode = false }: MarkdownMessageProps) => (
    <div class={className ? `vx-markdown ${className}` : 'vx-markdown'} data-streaming={streaming ? '' : undefined}>
      {readMarkdown(content, streaming).map((part, index) => (
        <Part key={index} part={part} copyableCode={copyableCode} />
      ))}
    </div>
  ),
)

const Part = memo(({ part, copyableCode }: { part: MarkdownPart; copyableCode: boolean }) =>
  typeof part === 'string' ? (
    <p class="vx-md-raw">{part}</p>
  ) : (
    drawMarkdown(part, copyableCode ? copyableViews : messageViews)
  ),
)
