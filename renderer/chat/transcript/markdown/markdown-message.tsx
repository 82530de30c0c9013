import { drawMarkdown, type MarkdownViews, memo } from '#platform/page/index.ts'
import { findMarker } from './find-marks.tsx'
import { messageViews, withCopyButtons, withMarks } from './message-views.tsx'
import { type MarkdownPart, readMarkdown } from './read-markdown.ts'

export interface MarkdownMessageProps {
  readonly content: string
  readonly className?: string
  /** More text is on its way. */
  readonly streaming?: boolean
  /** Code can be copied. */
  readonly copyableCode?: boolean
  /** What a person looks for in the thread. */
  readonly highlightQuery?: string
  readonly highlightCaseSensitive?: boolean
  /** The match that is looked at, counted through the whole message. */
  readonly activeHighlightIndex?: number | null
}

/** A text that a model has written. Whatever it holds, it is shown, and nothing in it runs or loads. */
export const MarkdownMessage = memo((props: MarkdownMessageProps) => {
  const { content, className, streaming = false, copyableCode = false } = props
  const parts = readMarkdown(content, streaming)
  const views = copyableCode ? copyableViews : messageViews
  return (
    <div class={className ? `vx-markdown ${className}` : 'vx-markdown'} data-streaming={streaming ? '' : undefined}>
      {props.highlightQuery?.trim()
        ? markedParts(parts, props)
        : parts.map((part, index) => <Part key={index} part={part} views={views} />)}
    </div>
  )
})

const copyableViews = withCopyButtons(messageViews)

/** Drawn only when it is another part. */
const Part = memo(({ part, views }: { part: MarkdownPart; views: MarkdownViews }) =>
  typeof part === 'string' ? <p class="vx-md-raw">{part}</p> : drawMarkdown(part, views),
)

/** The matches are counted from part to part, so all are drawn together. */
function markedParts(parts: readonly MarkdownPart[], props: MarkdownMessageProps) {
  const mark = findMarker({
    query: props.highlightQuery ?? '',
    caseSensitive: props.highlightCaseSensitive,
    activeIndex: props.activeHighlightIndex,
  })
  const marked = withMarks(messageViews, mark)
  const views = props.copyableCode ? withCopyButtons(marked) : marked
  return parts.map((part) =>
    typeof part === 'string' ? <p class="vx-md-raw">{mark(part)}</p> : drawMarkdown(part, views),
  )
}
