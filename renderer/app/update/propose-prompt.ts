import type { AppModel } from '../model/app-model.ts'
import { PrefillComposer } from '../model/commands/page.ts'
import type { PageFacts } from '../model/page-facts.ts'
import { showChat } from '../model/show-conversation.ts'

/** Puts a request into the composer that the person only has to send. */
export const proposePrompt = (model: AppModel, text: string, page: PageFacts) =>
  [showChat(model, page), PrefillComposer({ text })] as const
