import { Option, Schema } from 'effect'
import { ContextChip, FileAttachment, ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { isEmptyDraft, joinOpenDrafts, type OpenDraft } from '../../session/drafts.ts'
import type { AppModel } from './app-model.ts'
import { draftIn } from './composer-fields.ts'

/**
 * What somebody has written and no agent has yet. It lies in the browser's store, and each is in the hands of one window, or of
 * none: whoever opens its chat next has it there.
 */
const Unsent = Schema.Struct({
  id: Schema.String,
  accountId: Schema.String,
  /** Where it was written; empty for a new chat. */
  conversationId: Schema.String,
  /** `sent`: the agent may not have got it. `waiting`: for the end of a turn. */
  state: Schema.Literals(['draft', 'sent', 'waiting']),
  text: Schema.String,
  chips: Schema.optional(Schema.Array(ContextChip)),
  attachments: Schema.optional(Schema.Array(ImageAttachment)),
  fileAttachments: Schema.optional(Schema.Array(FileAttachment)),
  /** The follow-up that it replaces, and the draft from before. */
  editing: Schema.optional(
    Schema.Struct({
      id: Schema.String,
      sessionId: Schema.optional(Schema.String),
      before: Schema.Struct({
        prompt: Schema.String,
        chips: Schema.Array(ContextChip),
        attachments: Schema.Array(ImageAttachment),
        fileAttachments: Schema.Array(FileAttachment),
      }),
    }),
  ),
  /** For one that waits: the model that was chosen then. */
  model: Schema.optional(Schema.String),
  /** For the draft of a new chat: where that is to work. */
  cwd: Schema.optional(Schema.String),
  /** For a draft: what it was when "Undo" put it there. */
  undone: Schema.optional(Schema.String),
  /** The chat that a first prompt begins. */
  begins: Schema.optional(Schema.String),
  createdAtMs: Schema.Number,
})
export interface Unsent extends Schema.Schema.Type<typeof Unsent> {}

/** Null when it can't be read. */
export const readUnsent = (stored: unknown): Unsent | null =>
  Option.getOrNull(Schema.decodeUnknownOption(Unsent)(stored))

/** All that stands unsent in this window. */
export function unsentIn(model: AppModel): readonly Unsent[] {
  const { askedFolder, conversationId, draftRecord, found, queuedFollowUps, sentPrompts } = model
  const accountId = model.authAccountId || model.awaitedAccountId
  const draft = found ? joinOpenDrafts(found, draftIn(model)) : draftIn(model)
  const isWritten = draftRecord !== null && (draft.editing !== null || !isEmptyDraft(draft))
  const cwd = askedFolder || draftRecord?.cwd || model.cwd
  const place = { accountId, conversationId, ...(!conversationId && cwd && { cwd }) }
  return [
    ...(isWritten ? [{ ...draftRecord, ...place, state: 'draft' as const, ...fieldsOf(draft) }] : []),
    ...sentPrompts.map((prompt) => ({ ...prompt, accountId, state: 'sent' as const })),
    // An edit that is forgotten must not hold up the rest for ever.
    ...queuedFollowUps.map(({ isEdited: _, ...prompt }) => ({ ...prompt, accountId, state: 'waiting' as const })),
  ]
}

/** Whose words may be found in this window: those of who is here, and those of nobody. */
export const ownersIn = ({ authAccountId, awaitedAccountId, hydratedAccountId }: AppModel): readonly string[] => [
  ...new Set([authAccountId || awaitedAccountId, hydratedAccountId, '']),
]

/** A draft as it is kept. */
export const fieldsOf = ({ prompt: text, chips, attachments, fileAttachments, editing }: OpenDraft) => ({
  text,
  chips,
  attachments,
  fileAttachments,
  ...(editing && { editing }),
})

/** What stood in the message field, as it stands there. */
export const openDraftOf = ({
  text: prompt,
  chips = [],
  attachments = [],
  fileAttachments = [],
  editing,
}: Omit<Unsent, 'accountId' | 'state'>): OpenDraft => ({
  prompt,
  chips,
  attachments,
  fileAttachments,
  editing: editing ?? null,
})
