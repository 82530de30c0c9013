import { set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { namesApart } from '../../../base/file-names.ts'
import { collapse, cutTo, inShort } from '../../../base/one-line.ts'
import { conversationTitleFromText } from '../../../session/conversation-title.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { removeBackgroundThread } from '../../model/background-threads.ts'
import { noFilesShown } from '../../model/chat-info.ts'
import { pathWithin } from '../../model/chat-info-preview.ts'
import { LoadAppConversation } from '../../model/commands/conversations.ts'
import { type AppMessage, canPutBack, undoneBehind } from '../../model/transcript.ts'
import { readSentPrompt } from '../compose-prompt.ts'
import { showToast } from '../show-toast.ts'

type RevertedEvent = Extract<AgentWorkerEvent, { kind: 'reverted' }>

/** The end of a conversation was taken back, or put back: what stands here is another than it, unless its words stay. */
export function followRevert(model: AppModel, reverted: RevertedEvent): AppStep {
  const event = { ...reverted, skippedFiles: reverted.skippedFiles.map((path) => pathWithin(model.cwd, path)) }
  const { conversationId = model.conversationId, keepsWords, putBack, skippedFiles } = event
  const isShown = conversationId === model.conversationId
  const noted = isShown ? noteLeft(model, event) : model
  const [next, ...requests] = keepsWords
    ? [isShown ? followFiles(noted, event) : noted]
    : loadAnew(noted, conversationId)
  if (skippedFiles.length === 0) return [next, ...requests]
  const [told, ...further] = showToast(
    next,
    putBack ? `Not put back: ${namesOf(skippedFiles)}` : notUndone(skippedFiles),
  )
  return [told, ...requests, ...further]
}

/**
 * The host names all files that are still left, also of a turn that was taken back just before. Only the second press tells
 * of its own alone.
 */
function noteLeft(model: AppModel, { putBack, skippedFiles, unclearFiles }: RevertedEvent): AppModel {
  if (putBack) return set(model, { leftByUndo: null })
  const { conversationId, leftByUndo, undone } = model
  const before = canPutBack(model) && leftByUndo?.conversationId === conversationId ? leftByUndo : null
  const isSecondPress = undone !== null && undone.unclearFiles.length > 0 && unclearFiles.length === 0
  const files = isSecondPress && before ? [...new Set([...before.files, ...skippedFiles])] : skippedFiles
  const commands = before?.commands ?? []
  return set(model, { leftByUndo: files.length + commands.length > 0 ? { conversationId, files, commands } : null })
}

/** What the last turn has done to files is undone, or put back. That can be seen until somebody goes on. */
export const followFiles = (
  model: AppModel,
  { putBack, unclearFiles }: Partial<Pick<RevertedEvent, 'putBack' | 'unclearFiles'>>,
): AppModel => set(model, { undone: putBack ? null : undoneBehind(model.messages, unclearFiles) })

function loadAnew(model: AppModel, conversationId: string): AppStep {
  const { authAccountId: accountId, backgroundThreads } = model
  if (conversationId !== model.conversationId) {
    return [set(model, { backgroundThreads: removeBackgroundThread(backgroundThreads, conversationId) })]
  }
  if (!conversationId) return [model]
  const gen = model.conversationLoadGen + 1
  return [
    set(model, { conversationLoadGen: gen, loadingConversationId: conversationId, ...noFilesShown }),
    LoadAppConversation({ accountId, conversationId, gen }),
  ]
}

/**
 * The next prompt names the shown conversation when the only one, which gave it its name, is taken back. Until then it is
 * still shown by that name, under which the host lists it, too.
 */
export function nameByFirstPrompt(model: AppModel, before: readonly AppMessage[]): AppModel {
  const summary = model.conversations.find(({ id }) => id === model.conversationId)
  if (!summary) return model
  const title = titleOf(model.messages)
  const isDue = title === undefined ? summary.title === titleOf(before) : summary.title.trim() === ''
  if (!isDue) return model
  const isUndone = title === undefined && canPutBack(model)
  const named = { ...summary, title: title ?? '', ...(isUndone && { undoneTitle: summary.title }) }
  return set(model, { conversations: model.conversations.map((known) => (known === summary ? named : known)) })
}

function titleOf(messages: readonly AppMessage[]): string | undefined {
  const prompt = messages.find(({ role }) => role === 'user')
  return prompt && conversationTitleFromText(readSentPrompt(prompt).prompt)
}

/** What a turn has done and nobody has taken back. */
export function notUndone(files: readonly string[], commands: readonly string[] = []): string {
  const lines = commands.map((line) => cutTo(collapse(line), LONGEST_COMMAND))
  return [
    files.length > 0 && `Not undone: ${namesOf(files)}`,
    lines.length > 0 && `Perhaps not undone in full: ${inShort(lines)}`,
  ]
    .filter(Boolean)
    .join('. ')
}

const LONGEST_COMMAND = 40

/** Of `lib/list.md` the name alone would mean another file, if there is one beside that folder. */
const namesOf = (files: readonly string[]) =>
  inShort(namesApart(files).map((name, index) => (isWhole.test(files[index]!) ? name : collapse(files[index]!))))

const isWhole = /^(?:[a-z]:)?[/\\]/i
