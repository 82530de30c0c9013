import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'
import type { Unsent } from '../unsent.ts'

/** Puts something that was written to a conversation which isn't shown. */
export const StoreUnsent = hostCommand<Unsent>('vantrel/StoreUnsent')

/** Asks for what has waited for a turn's end in windows that are closed. One window gets it. */
export const TakeFollowUps = hostCommand<
  { accountId: string; owners: readonly string[]; conversationId: string },
  AppMsg<'FoundFollowUps'> | null
>('vantrel/TakeFollowUps')
