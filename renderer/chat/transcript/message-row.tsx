import { memo } from '#platform/page/index.ts'
import { PromptRow } from './prompt-row.tsx'
import { ReplyRow, type ReplyRowProps } from './reply-row.tsx'

/** One message of the transcript. It gets what concerns it and never the model, so only rows that change are drawn. */
export const MessageRow = memo((props: ReplyRowProps) =>
  props.message.role === 'user' ? <PromptRow message={props.message} /> : <ReplyRow {...props} />,
)
