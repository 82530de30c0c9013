import { hostCommand } from '#platform/page/index.ts'
import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { PageSettings } from '#shared/contracts/prefs.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { PageMessage } from '#shared/ipc/events.ts'
import type { ColorThemeId } from '#shared/theme/darklit.ts'
import type { Draft } from '../../../session/drafts.ts'

/** What handlers ask of the page around the program and of the host, without an answer. */

/** A message to the agent side. */
export const PostToHost = hostCommand<PageMessage>('vantrel/PostToHost', { mode: 'queue' })

/** Settings that the host keeps. The model isn't among them: it is told with `setModel`. */
export const SavePreferences = hostCommand<Partial<PageSettings>>('vantrel/SavePreferences', { mode: 'queue' })

/** Remembers a list of ids in this browser. */
export const StoreList = hostCommand<{ key: string; list: readonly string[] }>('vantrel/StoreList', { mode: 'queue' })

export const ApplyTheme = hostCommand<{ id: ColorThemeId }>('vantrel/ApplyTheme', { mode: 'queue' })

/** Focuses the composer once the new model is drawn. Without `force`, text that is selected on the page stays so. */
export const FocusComposer = hostCommand<{ force?: boolean }>('vantrel/FocusComposer')

/** Focuses the field with this test id once the new model is drawn; `select` also selects its text. */
export const FocusField = hostCommand<{ testId: string; select?: boolean }>('vantrel/FocusField')

/** Focuses a chat on the list once the new model is drawn. */
export const FocusChat = hostCommand<{ id: string }>('vantrel/FocusChat')
/** The one that still follows this one there; without one, "New chat". */
export const FocusNextChat = hostCommand<{ id: string }>('vantrel/FocusNextChat')

/** Scrolls a part of the page into view once the new model is drawn. */
export const RevealElement = hostCommand<{ testId: string }>('vantrel/RevealElement')

/** Scrolls to the end of the transcript, also for someone who has scrolled up. Otherwise it follows by itself. */
export const FollowThread = hostCommand('vantrel/FollowThread')

/** Puts a text into the composer, instead of what is there or after it. */
export const PrefillComposer = hostCommand<{ text: string; append?: boolean }>('vantrel/PrefillComposer')

/** The images that the composer holds from now on. */
export const ReplaceAttachments = hostCommand<{ attachments: readonly ImageAttachment[] }>('vantrel/ReplaceAttachments')

/**
 * Gives a prompt back to the composer, in front of what is there or instead of it; without one, the last that was sent, because
 * it was refused.
 */
export const ReturnSubmittedDraft = hostCommand<{ prompt?: Draft; replace?: boolean }>('vantrel/ReturnSubmittedDraft')

/** Remembers how a reply went, for the next time its conversation is loaded. */
export const RememberStats = hostCommand<{ conversationId: string; text: string; stats: TurnStats }>(
  'vantrel/RememberStats',
)

/** Lets the account's other devices see a reply grow. `end` drops what has not been sent yet. */
export const StreamDelta = hostCommand<
  | { conversationId: string; turnId: string; kind: 'thinking_delta' | 'text_delta'; text: string }
  | { conversationId: string; kind: 'end' }
>('vantrel/StreamDelta', { mode: 'queue' })

/** Reads what is new in the cloud now, not at the next turn. */
export const RefreshCloud = hostCommand('vantrel/RefreshCloud')

/** Drops the tokens and unsent text of the account that was signed in. */
export const ForgetCloudAccess = hostCommand('vantrel/ForgetCloudAccess', { mode: 'queue' })
